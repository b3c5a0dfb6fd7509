/**
 * Messages that are gone, taken back or deleted. The log shows that by itself; whoever shows a message's words or
 * pictures elsewhere follows here.
 */
import { followers } from '../../core/followers.ts'

const takenBack = followers<[ids: readonly number[]]>()
export const onTakenBack = takenBack.add
export const tellTakenBack = takenBack.tell
