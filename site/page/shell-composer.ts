/** Where a message is written: typing line, reply bar, attach buttons, voice recorder, text box and send button. */
import camera from '../../art/icons/camera.svg'
import close from '../../art/icons/close.svg'
import microphone from '../../art/icons/microphone.svg'
import picture from '../../art/icons/picture.svg'
import plus from '../../art/icons/plus.svg'
import smile from '../../art/icons/smile.svg'
import sticker from '../../art/icons/sticker.svg'
import video from '../../art/icons/video.svg'
import { icon } from '../../src/core/icons.ts'
import { html, raw, type Markup } from '../../src/core/text.ts'
import { iconButton } from './shell-parts.ts'

export const typingLine = html`<div id="kvdPelorixTyping" class="is-idle" aria-hidden="true">
  <span class="kvdPelorixTypingText oneLine"></span
  ><span class="kvdPelorixTypingDots" aria-hidden="true"><i></i><i></i><i></i></span>
</div>`

export const replyBar = html`<div id="kvdPelorixReplyDraft" hidden>
  <span id="kvdPelorixReplyDraftLabel" class="oneLine"></span
  ><span id="kvdPelorixReplyDraftMeta" class="oneLine"></span>
  ${iconButton('kvdPelorixReplyDraftClose', 'Válasz elvetése', close)}
</div>`

const waveBars = 22

/** The client draws the icons of the recorder's buttons. */
const voicePreview = html`<div id="kvdPelorixVoicePreview" hidden>
  <button type="button" id="kvdPelorixVoiceDeleteBtn" class="round" aria-label="Hangfelvétel elvetése"></button>
  <button type="button" id="kvdPelorixVoicePreviewMain" aria-label="Hangfelvétel meghallgatása">
    <span class="kvdPelorixVoiceWave" aria-hidden="true">${raw('<i></i>'.repeat(waveBars))}</span>
    <span id="kvdPelorixVoicePreviewTime">0:00</span>
  </button>
  <button type="button" id="kvdPelorixVoicePlayBtn" class="round" aria-label="Lejátszás"></button>
  <button type="button" id="kvdPelorixVoiceSendBtn" class="round" aria-label="Küldés"></button>
  <audio id="kvdPelorixVoicePreviewAudio"></audio>
</div>`

const voiceSheet = html`<div id="kvdPelorixVoiceSheet" class="layer" hidden aria-hidden="true">
  <div data-voice-sheet-close></div>
  <div class="kvdPelorixVoiceSheetCard sheet" role="dialog" aria-label="Hangfelvétel">
    <button type="button" class="round" data-voice-sheet-close aria-label="Bezárás">${icon(close)}</button>
    <button type="button" id="kvdPelorixVoiceSheetPlayBtn" class="round" aria-label="Lejátszás"></button>
    <input
      type="range"
      id="kvdPelorixVoiceSheetRange"
      class="kvdPelorixVoiceMsgSeek"
      min="0"
      step="0.01"
      value="0"
      aria-label="Lejátszási pozíció"
    />
    <span id="kvdPelorixVoiceSheetTime">0:00</span>
    <div class="kvdPelorixVoiceSheetActions">
      <button type="button" id="kvdPelorixVoiceSheetRestartBtn" aria-label="Újra felvétel"></button>
      <button type="button" id="kvdPelorixVoiceSheetResetBtn" aria-label="Elejére"></button>
      <button type="button" id="kvdPelorixVoiceSheetDeleteBtn" aria-label="Elvetés"></button>
      <button type="button" id="kvdPelorixVoiceSheetSendBtn" aria-label="Küldés"></button>
    </div>
  </div>
</div>`

const pickedFiles = html`<div id="kvdPelorixPickedTray" hidden aria-hidden="true">
    <button type="button" id="kvdPelorixPickedSendBtn">KÜLDÉS</button>
    <button type="button" id="kvdPelorixPickedCancelBtn">Mégse</button>
  </div>
  <div id="kvdPelorixImageSendBox" hidden aria-hidden="true">
    <img id="kvdPelorixImageSendPreview" alt="" />
    <button type="button" id="kvdPelorixImageSendBtn">Küldés</button>
    <button type="button" id="kvdPelorixImageSendClose" aria-label="Bezárás">${icon(close)}</button>
  </div>`

/** Nothing may stand inside the text box, not even white space: it would count as text. */
const textBox = html`<div id="kvdPelorixInputWrap" class="kvdPelorixInputWrap">
  <div
    id="kvdPelorixIn"
    class="kvdPelorixRichInput"
    contenteditable="true"
    role="textbox"
    aria-multiline="true"
    aria-label="Üzenet"
    data-placeholder="Üzenet"
    data-maxlength="1200"
  ></div>
  ${iconButton('kvdChatStickerToggle', 'Matricák', sticker)} ${iconButton('kvdPelorixSmile', 'Hangulatjelek', smile)}
</div>`

/** What can be attached: a phone shows these beside the text box, a desktop behind the plus sign. */
const tool = (id: string, label: string, drawing: string): Markup =>
  html`<button type="button" id="${id}" class="kvdPelorixTool round" aria-label="${label}">${icon(drawing)}</button>`

/** The client keeps the foot's children in this order, the send button last. */
export const composer = html`<div class="kvdPelorixFoot">
  <button type="button" id="kvdPelorixKeyboardToolsToggle" class="round" aria-expanded="false">${icon(plus)}</button>
  ${tool('kvdPelorixFileBtn', 'Képek küldése', picture)} ${tool('kvdPelorixCameraBtn', 'Fénykép készítése', camera)}
  ${tool('kvdPelorixMicBtn', 'Videó küldése', video)} ${tool('kvdPelorixVoiceRecordBtn', 'Hangfelvétel', microphone)}
  <input type="file" id="kvdPelorixFileInput" accept="image/*" multiple hidden />
  <input type="file" id="kvdPelorixCameraInput" accept="image/*" capture="environment" hidden />
  ${voicePreview}${voiceSheet}${pickedFiles}${textBox}
  <div id="kvdPelorixSmiles" aria-hidden="true"></div>
  <div id="kvdChatStickerKeyboard" role="dialog" aria-label="Matricák" hidden aria-hidden="true"></div>
  <button type="button" id="kvdPelorixSend" class="round"></button>
</div>`
