/** Where the second script or its style sheet lies, from the address of the first: beside it, whatever that is called. */
export const laterAddress = (address: string): string =>
  address.replace(/\/(clients\/android\/)?[^/?]+\.(js|css)(?=$|\?)/, '/later.$2')
