import { Delete } from 'lucide-react'
import { digitsOnly } from '../format/numbers.ts'

const pinLength = 6
const keypadDigits = ['1', '2', '3', '4', '5', '6', '7', '8', '9']

/** Six boxes and a keypad for a PIN. The boxes cover a real input field, so a keyboard and pasting work, too. */
export function PinPad({
  pin,
  onChange,
  autoFocus,
}: {
  pin: string
  onChange: (pin: string) => void
  autoFocus: boolean
}) {
  const changePin = (text: string) => onChange(digitsOnly(text).slice(0, pinLength))
  return (
    <div dir="ltr">
      <label className="relative mx-auto flex max-w-xs justify-between gap-2">
        <input
          aria-label="PIN"
          inputMode="numeric"
          autoComplete="one-time-code"
          // biome-ignore lint/a11y/noAutofocus: a remembered user only has to type his PIN
          autoFocus={autoFocus}
          value={pin}
          onChange={(event) => changePin(event.target.value)}
          className="peer absolute inset-0 opacity-0"
        />
        {Array.from({ length: pinLength }, (_, i) => (
          <span
            key={i}
            aria-hidden="true"
            className={`grid h-12 flex-1 place-items-center rounded-control border-2 text-2xl font-bold ${
              i < pin.length ? 'border-emerald bg-emerald-tint text-emerald-deep' : 'border-line bg-ground'
            } ${i === pin.length ? 'peer-focus:border-emerald' : ''}`}
          >
            {i < pin.length && '•'}
          </span>
        ))}
      </label>
      <div className="mx-auto mt-3 grid max-w-xs grid-cols-3 gap-2">
        {keypadDigits.map((digit) => (
          <PadKey key={digit} onTap={() => changePin(pin + digit)}>
            {digit}
          </PadKey>
        ))}
        <span />
        <PadKey onTap={() => changePin(`${pin}0`)}>0</PadKey>
        <PadKey name="⌫" onTap={() => onChange(pin.slice(0, -1))}>
          <Delete />
        </PadKey>
      </div>
    </div>
  )
}

function PadKey({ onTap, name, children }: { onTap: () => void; name?: string; children: React.ReactNode }) {
  return (
    <button
      type="button"
      aria-label={name}
      onClick={onTap}
      // Keep the focus in the field, so that the keypad and a keyboard can be mixed.
      onMouseDown={(event) => event.preventDefault()}
      className="number grid h-12.5 place-items-center rounded-control border border-line bg-surface text-2xl font-semibold select-none active:bg-emerald-tint"
    >
      {children}
    </button>
  )
}
