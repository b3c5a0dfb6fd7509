/** One script for the phone's two windows: its own page has the desk, every other page is the app's. */
import storyStyles from '../../src/story-camera/controls.css'
import { installStoryControls } from '../../src/story-camera/install-story-controls.ts'
import { startDesk } from './desk.ts'
import { installSimulatedPhone } from './simulated-phone.ts'

const desk = document.getElementById('phoneDesk')
if (desk) startDesk(desk)
else {
  installSimulatedPhone()
  installStoryControls(storyStyles)
}
