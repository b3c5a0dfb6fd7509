/** A queue for work that must not overlap: each job starts when the one before has ended, however that went. */
export function oneAfterAnother(): <T>(job: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  return (job) => {
    const mine = last.then(job, job)
    last = mine
    return mine
  }
}
