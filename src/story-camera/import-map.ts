/**
 * The page's cache may hold an older camera under the address that the story creator knows, by the root or by the page's
 * own folder: in the app both lead to the packaged one. The site's content rules allow exactly this text.
 */
const folder = 'assets/modules/story-camera-v1/'

export const cameraImportMap = JSON.stringify({
  imports: Object.fromEntries(
    ['/', '/chat/'].map((root) => [`${root}${folder}camera-story`, `/${folder}camera-185.js`]),
  ),
})
