import { extractScannedImei } from '../../../contract/typed/imeis.ts'
import { foldDigits } from '../format/numbers.ts'

const minCodeLength = 4
// The longest gap between two keys of a scan, and the longest duration of a scan, in milliseconds. People type more slowly.
const maxKeyGapMs = 80
const maxScanMs = 1500

/** Recognizes a scanner among key presses by its speed. */
export class ScanBuffer {
  private text = ''
  private firstKeyAt = 0
  private lastKeyAt = 0

  /** Whether the last key may be the first one of a scan. The focused field still has its text from before the scan. */
  hasJustBegun = false

  /** Call this for every key press. Returns the code when a scan has just ended. */
  push(event: KeyboardEvent): string | undefined {
    this.hasJustBegun = false
    const pressedAt = event.timeStamp > 0 ? event.timeStamp : performance.now()
    if (event.key === 'Enter' || event.key === 'Tab' || event.key === 'NumpadEnter') {
      const code = cleanScannedCode(this.text)
      const isFastEnough = pressedAt - this.firstKeyAt <= maxScanMs
      this.reset()
      return isFastEnough && code.length >= minCodeLength ? code : undefined
    }
    const char = scanKeyChar(event)
    if (char === undefined) return
    if (pressedAt - this.lastKeyAt > maxKeyGapMs) this.text = ''
    this.hasJustBegun = !this.text
    if (this.hasJustBegun) this.firstKeyAt = pressedAt
    this.text += char
    this.lastKeyAt = pressedAt
  }

  reset() {
    this.text = ''
    this.firstKeyAt = 0
    this.lastKeyAt = 0
  }
}

/** Removes what some scanners add to a code: control characters, and "]C1" for the type of barcode. */
export const cleanScannedCode = (text: string) =>
  extractScannedImei(
    foldDigits(text)
      // biome-ignore lint/suspicious/noControlCharactersInRegex: this pattern removes them
      .replace(/[\u0000-\u001f\u007f]/g, '')
      .trim()
      .replace(/^\][a-z]\d/i, '')
      .trim(),
  )

const symbolKeys: Record<string, [plain: string, shifted: string]> = {
  Minus: ['-', '_'],
  Period: ['.', '>'],
  Slash: ['/', '?'],
  Space: [' ', ' '],
  Equal: ['=', '+'],
  Backslash: ['\\', '|'],
  BracketRight: [']', '}'],
  BracketLeft: ['[', '{'],
  Semicolon: [';', ':'],
  Quote: ["'", '"'],
  Comma: [',', '<'],
}

/**
 * Returns the character that a scanner meant. A scanner presses the keys of a US keyboard. If the computer is set to Urdu, the
 * position of the key decides.
 */
function scanKeyChar({ key, code, shiftKey }: KeyboardEvent): string | undefined {
  if (/^[ -~]$/.test(key)) return key
  const [, digit, letter] = /^(?:Digit|Numpad)(\d)$|^Key([A-Z])$/.exec(code) ?? []
  if (digit) return digit
  if (letter) return shiftKey ? letter : letter.toLowerCase()
  const symbols = symbolKeys[code]
  if (symbols) return symbols[shiftKey ? 1 : 0]
  return key.length === 1 ? key : undefined
}
