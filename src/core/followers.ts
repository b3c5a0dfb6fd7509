/**
 * Those who want to hear of one kind of event. They hear of it in the order in which they joined, and one that fails
 * costs the others nothing.
 */
import { guard } from './guard.ts'

export function followers<News extends unknown[] = []>() {
  const all: ((...news: News) => void)[] = []
  return {
    add(follower: (...news: News) => void): void {
      all.push(follower)
    },
    tell(...news: News): void {
      for (const follower of all) guard(() => follower(...news))
    },
  }
}
