/**
 * Whether an answer is the file that was asked for. Guest networks and some guards answer every address with a page of
 * their own, as if all were well: who keeps files for good must not keep that.
 */
export const isFileItself = ({ status, headers }: Response): boolean =>
  status === 200 && !headers.get('Content-Type')?.startsWith('text/html')
