/** The script that the Android app runs at the start of its pages: all it gives them is this function. */
import { publish } from '../core/page.ts'
import { installStoryControls } from './install-story-controls.ts'

publish('installStoryControls', installStoryControls)
