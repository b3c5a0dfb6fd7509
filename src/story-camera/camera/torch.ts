/** The lamp beside a camera, as far as its track lets us near it. */

interface TorchSettings extends MediaTrackSettings {
  torch?: boolean
}

/** Cameras answer with true, or with the list of what they can. */
interface TorchCapabilities extends MediaTrackCapabilities {
  torch?: boolean | boolean[]
}

interface TorchConstraint extends MediaTrackConstraintSet {
  torch?: ConstrainBoolean
}

/** What may be asked of a camera: browsers know the torch, their types don't. */
export const torchOff: TorchConstraint = { torch: false }

export function canSwitchTorch(track: MediaStreamTrack | null): track is MediaStreamTrack {
  if (!track || track.readyState !== 'live' || track.muted) return false
  try {
    const { torch } = track.getCapabilities() as TorchCapabilities
    return torch === true || (Array.isArray(torch) && torch.includes(true) && torch.includes(false))
  } catch {
    return false
  }
}

/** On, off, or undefined when the camera doesn't say. */
export function readTorch(track: MediaStreamTrack | null): boolean | undefined {
  try {
    const { torch } = (track?.getSettings() ?? {}) as TorchSettings
    return typeof torch === 'boolean' ? torch : undefined
  } catch {
    return undefined
  }
}

/** Asks for the torch without dropping what else was asked of the camera. */
export async function applyTorch(track: MediaStreamTrack, on: boolean): Promise<void> {
  const { advanced = [], ...rest } = track.getConstraints()
  const others = advanced.map(withoutTorch).filter((set) => Object.keys(set).length)
  const wanted: TorchConstraint = { torch: on }
  await track.applyConstraints({ ...withoutTorch(rest), advanced: [...others, wanted] })
}

function withoutTorch(constraints: TorchConstraint): MediaTrackConstraintSet {
  const { torch: _, ...others } = constraints
  return others
}
