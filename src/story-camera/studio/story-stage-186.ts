/**
 * The layers over a story's picture: a plane that covers exactly what the picture shows, where they are moved, pinched
 * and thrown away. What is published is composed here as well, so that it is what the member saw.
 */
import { clamp } from '../../core/clamp.ts'
import { fitInside, mediaSize, scaledCanvas } from '../ground/media-size.ts'
import type { LayerSurface, StageSource, StoryLayer, StoryLayerSpec, StoryStage } from '../story-layer.ts'
import { createStageEffects } from './stage-effects.ts'
import { followGestures } from './stage-gestures.ts'

export { mediaSize }

const layerLimitPx = 1200
const scaleLimits = [0.12, 6] as const

export function createStoryStage(
  frame: HTMLElement,
  media: HTMLImageElement | HTMLVideoElement,
  edit: (layer: StoryLayer) => void,
  onSelect?: (layer: StoryLayer | null) => void,
  onUserRemove?: (layer: StoryLayer) => void,
): StoryStage {
  const layers: StoryLayer[] = []
  const life = new AbortController()
  const { signal } = life
  const createdAt = performance.now()
  const plane = document.createElement('div')
  plane.className = 'studio-plane'
  frame.append(plane)
  const effects = createStageEffects(frame, plane, media, signal)
  let selected: StoryLayer | null = null
  let animation = 0

  const sizes = new ResizeObserver(fitPlane)
  sizes.observe(frame)
  for (const event of ['load', 'loadedmetadata', 'resize']) media.addEventListener(event, fitPlane, { signal })
  fitPlane()

  followGestures({
    frame,
    plane,
    signal,
    layerOf: (node) => layers.find((layer) => layer.node === node),
    selected: () => selected,
    select,
    move(layer, to) {
      layer.x = clamp(to.x, 0, 1)
      layer.y = clamp(to.y, 0, 1)
      layer.scale = clamp(to.scale, ...scaleLimits)
      layer.angle = to.angle
      place(layer)
    },
    edit(layer) {
      if (layer.kind !== 'sticker') edit(layer)
    },
    throwAway(layer) {
      remove(layer)
      onUserRemove?.(layer)
    },
  })

  return {
    layers,
    get effect() {
      return effects.current()
    },
    add,
    draw,
    select,
    remove,
    detach,
    prepareEffect: effects.prepare,
    setEffect: effects.set,
    dispose() {
      life.abort()
      sizes.disconnect()
      cancelAnimationFrame(animation)
      for (const layer of layers) layer.dispose?.()
      plane.remove()
    },
  }

  function fitPlane(): void {
    if (!mediaSize(media).every(Boolean)) return
    const { width, height } = fitInside(media, frame.clientWidth, frame.clientHeight)
    plane.style.width = `${width}px`
    plane.style.height = `${height}px`
  }

  function add(spec: StoryLayerSpec | null | undefined, previous?: StoryLayer | null): StoryLayer | null {
    if (!spec?.art) return null
    previous?.dispose?.()
    const layer = previous ?? ({ x: 0.5, y: 0.5, scale: 1, angle: 0 } as StoryLayer)
    delete layer.dispose
    Object.assign(layer, given(spec))
    if (!layer.node) {
      layer.node = layerElement()
      layers.push(layer)
      plane.append(layer.node)
    }
    layer.node.ariaLabel = layer.label || (layer.kind === 'text' ? 'Szöveg' : 'Matrica')
    const surface = scaledCanvas(layer.art, layerLimitPx)
    layer.node.replaceChildren(surface)
    layer.aspect = surface.height / surface.width
    place(layer)
    paint(layer, 0)
    select(layer)
    if (layer.animated && !animation) animation = requestAnimationFrame(animate)
    return layer
  }

  function place({ node, x, y, width, scale, angle }: StoryLayer): void {
    if (!node) return
    node.style.left = `${x * 100}%`
    node.style.top = `${y * 100}%`
    node.style.width = `${width * scale * 100}%`
    node.style.transform = `translate(-50%, -50%) rotate(${angle}rad)`
  }

  /** Not while the page is hidden, nor under the sound page, which paints a preview of its own. */
  function animate(now: number): void {
    const moving = layers.filter((layer) => layer.animated)
    if (!document.hidden && !frame.closest('[data-studio-page="sound"]'))
      for (const layer of moving) paint(layer, now - createdAt)
    animation = moving.length ? requestAnimationFrame(animate) : 0
  }

  function select(layer: StoryLayer | null): void {
    selected?.node?.classList.remove('selected')
    selected = layer
    layer?.node?.classList.add('selected')
    onSelect?.(layer)
  }

  function remove(layer: StoryLayer): void {
    const place = layers.indexOf(layer)
    if (place < 0) return
    layers.splice(place, 1)
    layer.dispose?.()
    layer.node?.remove()
    if (selected === layer) select(null)
  }

  function detach(): StoryLayer[] {
    select(null)
    return layers.splice(0).map(({ node, ...layer }) => {
      node?.remove()
      return layer
    })
  }

  function draw(
    canvas: HTMLCanvasElement,
    elapsed = 0,
    source: StageSource = media,
    excludeKind?: StoryLayer['kind'],
  ): void {
    if (!mediaSize(source).every(Boolean)) return
    const surface = canvas.getContext('2d')!
    const box = fitInside(source, canvas.width, canvas.height)
    surface.fillStyle = '#000'
    surface.fillRect(0, 0, canvas.width, canvas.height)
    surface.drawImage(effects.frameOf(source, elapsed) ?? source, box.left, box.top, box.width, box.height)
    for (const layer of layers) {
      if (layer.kind === excludeKind) continue
      const width = layer.width * layer.scale * box.width
      const height = width * layer.aspect
      surface.save()
      surface.translate(box.left + layer.x * box.width, box.top + layer.y * box.height)
      surface.rotate(layer.angle)
      paintInto(surface, layer, -width / 2, -height / 2, width, height, elapsed)
      surface.restore()
    }
  }
}

/** Fields that a page left open keep what the layer had. */
const given = (spec: StoryLayerSpec) =>
  Object.fromEntries(Object.entries(spec).filter(([name, value]) => value !== undefined && name !== 'node'))

function layerElement(): HTMLButtonElement {
  const node = document.createElement('button')
  node.type = 'button'
  node.className = 'studio-layer'
  return node
}

function paint(layer: StoryLayer, elapsed: number): void {
  const canvas = layer.node!.firstElementChild as HTMLCanvasElement
  const surface = canvas.getContext('2d')!
  surface.clearRect(0, 0, canvas.width, canvas.height)
  paintInto(surface, layer, 0, 0, canvas.width, canvas.height, elapsed)
}

function paintInto(
  surface: LayerSurface,
  layer: StoryLayer,
  x: number,
  y: number,
  width: number,
  height: number,
  elapsed: number,
): void {
  if (layer.draw) layer.draw(surface, x, y, width, height, elapsed)
  else surface.drawImage(layer.art, x, y, width, height)
}
