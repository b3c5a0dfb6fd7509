/** What the story camera loads of the site's vision; its own vision.ts says how that is used. */
export { loadFiles } from './interpreter.ts'
export { makeFaceDetector } from './face-detector.ts'
export { makePersonSegmenter } from './person-segmenter.ts'
