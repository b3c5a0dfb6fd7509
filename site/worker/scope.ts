/**
 * The worker's own view of the world. The browser's declarations for workers and for pages exclude each other, and
 * everything else here is compiled for pages, so the little that this worker uses is declared here.
 */

interface LastingEvent extends Event {
  /** Keeps the worker alive until the work is done. */
  waitUntil(work: Promise<unknown>): void
}

/** What the browser answers by itself, without waking the worker. */
export interface Route {
  condition: { requestMethod: string } | { urlPattern: { search: string } }
  source: 'network'
}

interface InstallEvent extends LastingEvent {
  /** Newer browsers have it. */
  addRoutes?(routes: Route[]): Promise<void>
}

export interface RequestEvent extends LastingEvent {
  readonly request: Request
  /** The page that asks. */
  readonly clientId: string
  respondWith(answer: Promise<Response>): void
}

export interface PageMessageEvent extends LastingEvent {
  readonly data: unknown
  readonly source: { readonly id: string } | null
}

interface PushEvent extends LastingEvent {
  readonly data: { json(): unknown } | null
}

interface NotificationEvent extends LastingEvent {
  readonly notification: Notification
}

/** A window of this site. */
export interface SiteWindow {
  readonly id: string
  readonly url: string
  readonly focused: boolean
  readonly visibilityState: DocumentVisibilityState
  focus(): Promise<SiteWindow>
  postMessage(message: unknown): void
}

interface Events {
  install: InstallEvent
  activate: LastingEvent
  fetch: RequestEvent
  message: PageMessageEvent
  push: PushEvent
  notificationclick: NotificationEvent
  notificationclose: NotificationEvent
}

interface WorkerScope {
  readonly location: Location
  readonly registration: ServiceWorkerRegistration
  readonly navigator: Navigator
  readonly clients: {
    get(id: string): Promise<SiteWindow | undefined>
    claim(): Promise<void>
    matchAll(options: { type: 'window'; includeUncontrolled: boolean }): Promise<SiteWindow[]>
    openWindow(address: string): Promise<SiteWindow | null>
  }
  skipWaiting(): Promise<void>
  addEventListener<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): void
}

export const worker = self as unknown as WorkerScope

/** The folder that this worker serves: the chat page's own address. */
export const home = (): URL => new URL(worker.registration.scope)

export const isInFolder = ({ origin, pathname }: URL, folder: string): boolean =>
  origin === worker.location.origin && pathname.startsWith(home().pathname + folder)

/** The windows inside that folder, also those that an earlier worker or none controls. */
export async function siteWindows(): Promise<SiteWindow[]> {
  const windows = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true })
  return windows.filter((window) => window.url.startsWith(home().href))
}
