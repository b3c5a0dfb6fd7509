/** Keeps the story's picture as large as it is, and where it is, while the keyboard takes half of the screen. */

interface Box {
  left: number
  top: number
  width: number
  height: number
}

interface HeldFrame {
  /** The frame's place in the dialog; null when there is none. Measured again when the phone turned. */
  hold(): Box | null
  release(): void
}

const measures = { '--studio-y': 'top', '--studio-w': 'width', '--studio-h': 'height' } as const

export function heldFrame(dialog: HTMLElement): HeldFrame {
  const frame = dialog.querySelector<HTMLElement>(':scope > .kvdStoryCanvas')
  const earlier = Object.keys(measures).map((name) => [name, dialog.style.getPropertyValue(name)] as const)
  let heldWidth = NaN
  let box: Box | null = null

  function release(): void {
    // An empty value takes the variable away.
    for (const [name, value] of earlier) dialog.style.setProperty(name, value)
  }

  return {
    hold() {
      const whole = dialog.getBoundingClientRect()
      if (!frame || Math.abs(whole.width - heldWidth) < 1) return box
      release()
      const { left, top, width, height } = frame.getBoundingClientRect()
      if (!width || !height) return null
      heldWidth = whole.width
      box = { left: left - whole.left, top: top - whole.top, width, height }
      for (const [name, side] of Object.entries(measures)) dialog.style.setProperty(name, `${box[side]}px`)
      return box
    },
    release,
  }
}
