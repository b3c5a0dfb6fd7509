export { loadFiles } from './interpreter.ts'
export { makeFaceDetector } from './face-detector.ts'
export { makePersonSegmenter } from './person-segmenter.ts'
