/** A screen comes a little early or late. */
const slackMs = 8

/**
 * Whether the next frame is due, for what is drawn at another pace than the screen's. One that came late doesn't put off
 * those after it: else every frame would wait for the screen's next but one.
 */
export function framePace(framesPerSecond: number): (now: number) => boolean {
  const ms = 1000 / framesPerSecond
  let next = -Infinity
  return (now) => {
    if (now < next - slackMs) return false
    next = Math.max(next, now - ms) + ms
    return true
  }
}
