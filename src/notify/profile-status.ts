/** The line in which the profile dialog says how saving and uploading go. */
import { $ } from '../core/page.ts'

export function kvdQxProfileMsg(type: 'ok' | 'err' | '', text: string): void {
  const status = $('kvdPelorixProfileStatus')
  if (!status) return
  status.className = `kvdPelorixProfileStatus ${type}`.trim()
  status.textContent = text
}
