/** What the installation says of itself. The server writes it into the page (`site/page/shell.ts`); others may not. */
import { pageGlobal } from './page.ts'

export interface SiteSettings {
  /** What members know the site as. */
  domain?: string
  logo?: string
  /** The site's own places for music and films, whose links have cards of their own. */
  musicHost?: string
  videoHost?: string
  videoThumbHost?: string
}

export const siteSettings = (): SiteSettings => pageGlobal<SiteSettings>('__kvdSite') ?? {}
