/** The effects that this site adds to those that the story camera brings along. */
import type { FastifyInstance } from 'fastify'

/** Pictures lie in the camera's `media` folder. */
const effects = [
  {
    id: 'film',
    label: 'Film',
    kind: 'color',
    colors: ['#c9a06a', '#3d3328'],
    saturate: 0.8,
    contrast: 1.1,
    sepia: 0.3,
  },
  { id: 'silver', label: 'Ezüst', kind: 'color', colors: ['#d9dde1', '#3a3d42'], saturate: 0, contrast: 1.15 },
  { id: 'vivid', label: 'Élénk', kind: 'color', colors: ['#ff7a3d', '#2b6cff'], saturate: 1.55, contrast: 1.08 },
  { id: 'shades', label: 'Napszemüveg', kind: 'face', colors: ['#f2b35e', '#1c1f26'], image: 'shades.png' },
  { id: 'eyeglasses', label: 'Szemüveg', kind: 'face', colors: ['#8fb7c9', '#26313a'], image: 'eyeglasses.png' },
  { id: 'blur', label: 'Háttérelmosás', kind: 'blur', colors: ['#9cb3ff', '#3b4370'] },
  { id: 'studio', label: 'Stúdió', kind: 'background', colors: ['#b58cff', '#2a1d45'], image: 'studio.webp' },
]

export function installStoryEffects(app: FastifyInstance): void {
  for (const folder of ['/assets', '/chat/assets']) {
    app.get(`${folder}/app.php`, (request, reply) => {
      const { component } = request.query as { component?: unknown }
      if (component !== 'story-camera-effects') return reply.callNotFound()
      return reply.header('Cache-Control', 'no-cache').send(effects)
    })
  }
}
