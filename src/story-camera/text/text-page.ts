/** The markup of the page on which a story's text is written. */
import { build, html } from '../../core/text.ts'
import { colours, faces, nameOfColour } from './text-look.ts'

/**
 * Counted in UTF-16 units by the browser, so a typical emoji takes two. insertMention reads this
 * same limit back from the field's maxLength, so a change here also moves the point at which a
 * mention is refused.
 */
const longestText = 240

/** `color`: the text's own, which gets a place among the others. */
export function buildTextPage(color: string, hasPeople: boolean): HTMLElement {
  // A colour of the table keeps its place, because setting a key that exists doesn't move it:
  // '#489fea' leaves fourteen buttons in the same order. One from outside, such as '#123456',
  // comes last as a fifteenth, named 'Egyéni'. The value must be in lower case, as textValue gives
  // it, or '#FFFFFF' would stand beside '#ffffff'.
  const palette = { ...colours, [color]: nameOfColour(color) }
  // The textarea alone speaks to assistive technology; the mirror and the canvas are hidden from
  // it, so the text isn't read twice. The people's row and the colour's name are left empty here.
  return build(html`
    <section id="kvdStoryType182" aria-label="Történet szövegének szerkesztése">
      <div class="type-bar">
        <button type="button" class="type-wheel" aria-label="Színválasztó"></button>
        <button type="button" class="type-style" aria-label="Szövegstílus"><span>Aa</span></button>
        <button type="button" class="type-align" aria-label="Szöveg igazítása"></button>
        <button type="button" class="type-done">Kész</button>
      </div>
      <div class="type-desk">
        <div class="type-field">
          <span class="type-baseline"></span>
          <div class="type-mirror" aria-hidden="true"></div>
          <canvas aria-hidden="true"></canvas>
          <textarea
            rows="1"
            maxlength="${longestText}"
            enterkeyhint="enter"
            autocomplete="off"
            spellcheck="false"
            aria-label="Történet szövege"
            placeholder="${hasPeople ? 'Kezdj el írni vagy @megjelölni' : 'Kezdj el írni'}"
          ></textarea>
        </div>
      </div>
      <div class="type-options">
        <div class="type-faces" role="group" aria-label="Betűtípusok">
          ${Object.entries(faces).map(
            ([key, { label }]) => html`<button type="button" data-value="${key}">${label}</button>`,
          )}
        </div>
        <div class="type-palette">
          <output class="type-colour-name"></output>
          <div class="type-colours" role="group" aria-label="Színek">
            ${Object.entries(palette).map(
              ([value, label]) =>
                html`<button
                  type="button"
                  data-value="${value}"
                  aria-label="${label}"
                  style="--swatch: ${value}"
                ></button>`,
            )}
          </div>
        </div>
        <div class="type-people" role="group" aria-label="Megjelölhető személyek"></div>
        <button type="button" class="type-tag" aria-label="Személy megjelölése" ${!hasPeople && 'hidden'}>
          @ Személy megjelölése
        </button>
      </div>
    </section>
  `)
}
