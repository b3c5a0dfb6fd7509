/** The line in which the profile dialog says how saving and uploading go. */
import { statusLine } from './account-dialog.ts'

export const kvdQxProfileMsg = statusLine('kvdPelorixProfileStatus')
