import { type InlineText, translator } from '../text/translator.ts'
import { pickFrom } from '../text/uiLanguage.ts'

/**
 * A browser tells in its own language what a field still wants, and on most phones that is English. From here on it is
 * told in the language of the screen.
 */
export function translateFieldMessages() {
  const tell = ({ target }: Event) => {
    const field = target as HTMLInputElement
    const { valueMissing, tooShort } = field.validity
    if (!valueMissing && !tooShort) return
    field.setCustomValidity(
      pickFrom(translator.language, valueMissing ? empty : shorterThan(field.minLength)),
    )
    // The message itself makes a field wrong: it must be gone before the form is checked again.
    const stop = new AbortController()
    const forget = () => {
      stop.abort()
      field.setCustomValidity('')
    }
    for (const event of ['input', 'click'])
      window.addEventListener(event, forget, { capture: true, signal: stop.signal })
  }
  document.addEventListener('invalid', tell, true)
}

const empty: InlineText = { en: 'Fill this in', roman: 'Yeh khana bharein', ur: 'یہ خانہ بھریں' }
const shorterThan = (least: number): InlineText => ({
  en: `At least ${least} characters`,
  roman: `Kam az kam ${least} harf likhein`,
  ur: `کم از کم ${least} حروف لکھیں`,
})
