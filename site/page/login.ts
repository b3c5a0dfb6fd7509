/**
 * The page that asks for name and password. It works without a script; a few lines add the eye that shows the password
 * and count a pause down. The client knows this page by the class of its card.
 */
import eyeOff from '../../art/icons/eye-off.svg'
import eye from '../../art/icons/eye.svg'
import { icon } from '../../src/core/icons.ts'
import { html, noMarkup, raw } from '../../src/core/text.ts'
import { cardHead, cardPage } from './card-page.ts'

interface LoginPageOptions {
  /** Why the last try failed, or why the member has to log in again. */
  message?: string
  /** The name that was typed last. */
  name?: string
  /** The owner's code was right: now the member chooses a password of their own. */
  code?: string
  /** Seconds until the next try is allowed, after too many wrong ones. */
  pauseSeconds?: number
  /** The site's name over the form. */
  title?: string
  /** Tag of the built files. */
  release?: string
}

export function loginPage(options: LoginPageOptions = {}): string {
  const { name = '', code = '', pauseSeconds = 0, title = 'pelorix.hu', release = '' } = options
  const wrong = Boolean(options.message) && name !== '' && pauseSeconds === 0
  const message =
    options.message ||
    (code && 'Jó a kód. Válassz saját jelszót (legalább 6 karakter), legközelebb már azzal lépsz be.')
  return cardPage(
    `Belépés – ${title}`,
    release,
    html`<form class="kvdQxLoginCard" method="post">
        ${cardHead(title)}
        <label for="name">Belépési azonosító</label>
        <input
          id="name"
          name="name"
          value="${name}"
          required
          maxlength="80"
          autocomplete="username"
          autocapitalize="none"
          spellcheck="false"
          enterkeyhint="next"
          ${name === '' && raw('autofocus')}
          ${code && raw('readonly')}
        />
        ${code && html`<input type="hidden" name="password" value="${code}" />`}
        <label for="password">${code ? 'Új jelszó' : 'Jelszó'}</label>
        <div class="loginPassword">
          <input
            id="password"
            type="password"
            required
            maxlength="200"
            ${code ? raw('name="new_password" minlength="6" autocomplete="new-password"') : raw('name="password" autocomplete="current-password"')}
            enterkeyhint="go"
            ${name !== '' && raw('autofocus')}
            ${wrong && raw('aria-invalid="true" aria-describedby="message"')}
          />
          <button type="button" id="show" aria-label="Jelszó megjelenítése" aria-pressed="false" hidden>
            ${icon(eye)}${icon(eyeOff)}
          </button>
        </div>
        ${message ? html`<p id="message" role="alert" class="${pauseSeconds > 0 ? 'isPause' : code && !wrong ? 'isNote' : ''}">${message}</p>` : noMarkup}
        <button type="submit" data-pause="${pauseSeconds}">Belépés</button>
      </form>
      <script>
        ${raw(script)}
      </script>`,
  )
}

const script = `
const show = document.getElementById('show'), password = document.getElementById('password')
show.hidden = false
password.oninput = () => password.removeAttribute('aria-invalid')
show.onclick = () => {
  const shown = password.type === 'text'
  password.type = shown ? 'password' : 'text'
  show.setAttribute('aria-pressed', String(!shown))
}
const enter = document.querySelector('[data-pause]')
enter.form.onsubmit = () => void (enter.ariaBusy = 'true')
// Back to a page that the browser has kept.
onpageshow = () => void (enter.ariaBusy = null)
const until = Date.now() + enter.dataset.pause * 1000
const count = () => {
  const left = Math.ceil((until - Date.now()) / 1000)
  enter.disabled = left > 0
  enter.textContent = left > 0 ? 'Belépés (' + Math.floor(left / 60) + ':' + String(left % 60).padStart(2, '0') + ')' : 'Belépés'
  if (left > 0) setTimeout(count, 500)
}
count()`
