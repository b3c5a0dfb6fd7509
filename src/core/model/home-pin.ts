/**
 * The home pin: a member who went back to the list stays there. While it holds, nothing but the member opens a
 * conversation, unless the caller explicitly may.
 */

let pinned = false

export function kvdQxAndroidPinHomeV829(): void {
  pinned = true
}

export function kvdQxAndroidReleaseHomePinV829(): void {
  pinned = false
}

export const kvdQxAndroidHomePinnedV829 = (): boolean => pinned
