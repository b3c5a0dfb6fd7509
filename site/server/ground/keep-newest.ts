/** For what is remembered under names that members choose: a script has ever new ones. The first that came go first. */
export function keepNewest(remembered: Map<unknown, unknown>, most: number): void {
  for (const name of remembered.keys()) {
    if (remembered.size <= most) return
    remembered.delete(name)
  }
}
