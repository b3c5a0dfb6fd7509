/** The address by which the page knows the camera, whatever its release. */
export { openStoryCamera } from './camera-185.ts'
