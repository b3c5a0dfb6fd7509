/** Some gifts have a sound of their own, at its moment of the flight. */
import { flightMs, onGiftFlight } from '../../appearance/gift-flight.ts'
import type { Gift } from '../../appearance/gift-messages.ts'
import { kvdQxChatSoundsV1 } from './sound-cues.ts'

export const installGiftSounds = (): void => onGiftFlight(soundGift)

function soundGift({ sound }: Gift, overlay: Element): void {
  const play = sound && kvdQxChatSoundsV1.prepareGift(sound.url)
  if (play) setTimeout(play, sound.at * flightMs, overlay)
}
