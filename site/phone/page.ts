/** The page of the simulated phone: the phone's outside, with the chat itself in a window of its own. */
import { html, raw } from '../../src/core/text.ts'

export const phonePage = (): string =>
  html`<!doctype html>
    <html lang="hu">
      <head>
        <meta charset="utf-8" />
        <title>Szimulált telefon</title>
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <link rel="icon" href="/favicon.ico" />
        <style>
          ${raw(sheet)}
        </style>
      </head>
      <body>
        <main id="phoneDesk">
          <section class="phone" aria-label="Telefon">
            <div class="top">
              <h1>Szimulált telefon</h1>
              <p id="phoneScreen">A chat nincs nyitva.</p>
            </div>
            <div id="phoneShade"><p class="empty">Nyisd meg a chatet: külön ablakban fut, mintha az app lenne.</p></div>
            <div id="phoneSwitches"></div>
            <label class="running wide">
              GIF küldése a billentyűzetről<input type="file" id="phoneGif" accept="image/*" />
            </label>
            <label class="running wide">
              Fotó vagy videó a galériába<input type="file" id="phonePictures" accept="image/*,video/*" multiple />
            </label>
            <form method="post" target="kvd-phone" class="start">
              <button id="phoneOpen" class="wide" name="app" value="android">Chat megnyitása</button>
            </form>
            <form method="post" class="running">
              <button class="end" name="app" value="browser">Elég volt: legyen újra böngésző</button>
            </form>
          </section>
          <section class="calls" aria-labelledby="phoneCallsTitle">
            <div class="top">
              <h2 id="phoneCallsTitle">Amit a chat az apptól kér</h2>
              <button type="button" id="phoneForget">Törlés</button>
            </div>
            <ol id="phoneCalls"></ol>
          </section>
        </main>
        <script src="/assets/phone.js"></script>
      </body>
    </html>`.toString()

const sheet = `
  :root { color-scheme: dark; font: 15px/1.45 system-ui, sans-serif; background: #0e0f12; color: #e8e9ed }
  * { box-sizing: border-box }
  body { margin: 0 }
  h1, h2, p { margin: 0 }
  h1, h2 { font-size: 17px; font-weight: 650 }
  main { display: grid; grid-template-columns: minmax(300px, 380px) minmax(0, 1fr); gap: 28px;
    max-width: 1180px; margin: 0 auto; padding: 28px; align-items: start }
  .phone { position: sticky; top: 28px; display: grid; grid-template-columns: minmax(0, 1fr); gap: 14px;
    padding: 24px 18px 18px; border-radius: 38px; background: #17181c; border: 1px solid #2c2e35;
    box-shadow: 0 24px 60px #0008 }
  .top { display: flex; flex-wrap: wrap; gap: 2px 12px; align-items: baseline; justify-content: space-between }
  .top p, .empty, .row > span:first-child, ol:empty::before { color: #9a9da8 }
  #phoneShade { display: grid; gap: 8px; min-height: 92px; align-content: start; padding: 10px; border-radius: 20px;
    background: #0e0f12 }
  .empty { padding: 8px }
  .notice { display: grid; gap: 2px; text-align: left; border-radius: 14px; background: #25272d; padding: 10px 12px }
  .question { grid-template-columns: 1fr 1fr; gap: 10px 8px }
  .question p { grid-column: 1 / -1 }
  #phoneSwitches { display: grid; gap: 8px }
  .row { display: flex; gap: 12px; align-items: center; justify-content: space-between }
  .choices { display: flex; padding: 3px; border-radius: 12px; background: #0e0f12 }
  .choices button { padding: 4px 12px; border-radius: 9px; background: none; color: #b9bcc6 }
  .keys { display: grid; grid-template-columns: 1fr 1fr; gap: 8px; margin-top: 6px }
  button, .wide { font: inherit; color: inherit; background: #25272d; border: 0; border-radius: 12px; padding: 8px 12px;
    cursor: pointer }
  button:hover, .wide:hover, .wide:focus-within { background: #30333b }
  .question button { background: #3a3d46 }
  :focus-visible { outline: 2px solid #7aa7ff; outline-offset: 2px }
  .choices button[aria-pressed] { background: #3b6fe0; color: #fff }
  .wide { text-align: center }
  .wide input { position: absolute; width: 1px; opacity: 0 }
  #phoneOpen { padding: 12px; background: #3b6fe0; color: #fff; font-weight: 600 }
  form { display: grid }
  .end { background: none; color: #9a9da8; text-decoration: underline; font-size: 13px }
  main:not(.is-running) :is(.running, #phoneSwitches), .is-running .start { display: none }
  ol { list-style: none; margin: 14px 0 0; padding: 0; display: grid; gap: 1px; border-radius: 14px; overflow: hidden }
  ol:empty::before { content: 'Még semmit.' }
  li { display: grid; grid-template-columns: minmax(0, 1fr) auto; gap: 2px 12px; padding: 9px 14px; background: #17181c }
  code { font: 13px/1.5 ui-monospace, monospace; overflow-wrap: anywhere }
  li b { color: #9a9da8; font-weight: 500 }
  li span { grid-column: 1 / -1; color: #8fc7a0; font: 12px/1.5 ui-monospace, monospace; overflow-wrap: anywhere }
  @media (max-width: 760px) { main { grid-template-columns: minmax(0, 1fr); padding: 14px } .phone { position: static } }
`
