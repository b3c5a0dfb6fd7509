/** The phone app hands sheets over as text. */
declare module '*.css' {
  const text: string
  export default text
}
