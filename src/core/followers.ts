/**
 * Those who want to hear of what happens. They hear of it in the order in which they joined, and one that fails costs
 * the others nothing.
 */
import { guard } from './guard.ts'

/** Follow one kind of event: each is a function of its news. */
export function followers<News extends unknown[] = []>() {
  const { add, tell } = subjectFollowers<(...news: News) => void>()
  return {
    add,
    tell: (...news: News): void => void tell((follower) => follower(...news)),
  }
}

/** Follow all that happens to one subject: each is a record with a function for every event that it cares for. */
export function subjectFollowers<Follower>() {
  const all: Follower[] = []
  return {
    add: (...inOrder: Follower[]): void => void all.push(...inOrder),
    /** Tells them of one event, or asks them something. Answers what each has answered. */
    tell: <Answer>(event: (follower: Follower) => Answer): (Answer | undefined)[] =>
      all.map((follower) => guard(() => event(follower))),
  }
}
