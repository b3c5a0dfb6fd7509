/** From which kind of device a message came: what we report of ours, and how that of others reads. */
import type { Message } from '../records.ts'
import { trimmed } from '../text.ts'
import { bridges, chatBridges, pageSaysApp } from './android-app.ts'

const phones = /Android|iPhone|iPad|iPod|Mobile|IEMobile|Opera Mini/i

export const kvdQxMessageSourceDevice = (): 'mobile' | 'web' =>
  pageSaysApp() || bridges(chatBridges).length || phones.test(navigator.userAgent) ? 'mobile' : 'web'

const mobileNames = ['mobile', 'mobil', 'android', 'ios', 'app', 'pwa_mobile']
const webNames = ['web', 'desktop', 'browser', 'pc']

export function kvdQxMessageSourceLabel(message: Pick<Message, 'source_device'>): string {
  const device = trimmed(message.source_device).toLowerCase()
  if (mobileNames.includes(device)) return 'Mobilról'
  return webNames.includes(device) ? 'Webről' : ''
}
