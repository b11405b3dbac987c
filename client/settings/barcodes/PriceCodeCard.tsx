import { Hash } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { PriceCodePreview } from '../../../contract/settings/labels.ts'
import {
  type PriceCodePattern,
  priceCodeStyles,
  type ShopSettings,
} from '../../../contract/settings/settings.ts'
import { ApiError, apiPost } from '../../foundation/connection/requests.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  Alert,
  ChoiceCards,
  FieldLabel,
  InlineButton,
  LoadState,
  NumberField,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ShopProps, useShopSettingsForm } from '../shop/cardForm.ts'
import { CardFields, SettingsCard, SettingsToggle, SideBySide } from '../shop/SettingsCard.tsx'

/** The built-in code. On a keyboard, each digit is above its letter. */
const defaultPattern: PriceCodePattern = {
  digits: [...'PQWERTYUIO'],
  lakh: 'L',
  thousand: 'K',
  hundred: 'H',
  prefix: '',
  postfix: '',
  style: 'short',
}

const styles = priceCodeStyles.map((value) => ({
  value,
  text: buildTextKey('pcode.styles.', `${value}.t`),
  hint: buildTextKey('pcode.styles.', `${value}.d`),
}))

const settingsToFields = ({ price_code }: ShopSettings) => ({
  isOn: Boolean(price_code),
  ...(price_code ?? defaultPattern),
})

/**
 * Sets the shop's own symbols for coded prices on stickers. If they are switched on, stickers use them instead of the 10-letter
 * code word.
 */
export function PriceCodeCard({ shop }: ShopProps) {
  const { pick } = useUiLanguage()
  const form = useShopSettingsForm(shop, settingsToFields, ({ isOn, ...pattern }) => ({
    price_code: isOn ? pattern : null,
  }))
  const { isOn, ...pattern } = form.fields
  const [typedPrice, setTypedPrice] = useState('')
  const preview = usePriceCodePreview(isOn ? pattern : null, Math.floor(Number(typedPrice)))
  const canSave = isOn ? form.isChanged && Boolean(preview.answer) : Boolean(shop.price_code)
  const affixFieldProps = (name: 'prefix' | 'postfix') => ({
    dir: 'ltr',
    autoComplete: 'off',
    value: pattern[name],
    onChange: (text: string) => form.change({ [name]: text.replace(/\s/g, '').slice(0, 8) }),
  })
  return (
    <SettingsCard
      title="pcode.title"
      hint="pcode.hint"
      help="settings.priceCode"
      tone="return"
      icon={<Hash size={22} />}
    >
      <CardFields form={form} disabled={!canSave} testid="save-price-code">
        <SettingsToggle
          text="pcode.use"
          hint={isOn ? 'pcode.useOn' : 'pcode.useOff'}
          {...form.field('isOn')}
        />
        {isOn && (
          <>
            <div className="@container">
              <div className="flex items-center justify-between gap-3">
                <FieldLabel label="pcode.digits" />
                <InlineButton
                  text="pcode.reset"
                  onClick={() => form.change({ digits: defaultPattern.digits })}
                />
              </div>
              <div dir="ltr" className="grid grid-cols-5 gap-1.5 @lg:grid-cols-10">
                {[1, 2, 3, 4, 5, 6, 7, 8, 9, 0].map((digit) => (
                  <SymbolField
                    key={digit}
                    caption={String(digit)}
                    ariaLabel={`${pick('pcode.signFor')} ${digit}`}
                    value={pattern.digits[digit]!}
                    onChange={(symbol) =>
                      form.change({
                        digits: pattern.digits.map((oldSymbol, index) =>
                          index === digit ? symbol : oldSymbol,
                        ),
                      })
                    }
                  />
                ))}
              </div>
            </div>
            <div>
              <FieldLabel label="pcode.units" help="settings.priceCodeUnits" />
              <div className="grid grid-cols-3 gap-2">
                {(['lakh', 'thousand', 'hundred'] as const).map((size) => (
                  <SymbolField key={size} caption={pick(`pcode.${size}`)} {...form.field(size)} />
                ))}
              </div>
            </div>
            <SideBySide>
              <TextField label="pcode.prefix" placeholder="##" {...affixFieldProps('prefix')} />
              <TextField label="pcode.postfix" placeholder="@@" {...affixFieldProps('postfix')} />
            </SideBySide>
            <ChoiceCards
              label="pcode.style"
              help="settings.priceCodeStyle"
              options={styles}
              {...form.field('style')}
            />
            <div data-testid="price-code-preview" className="space-y-3 rounded-control bg-ground p-4">
              <Text text="pcode.preview" bold />
              <PreviewCodes {...preview} />
              <NumberField label="pcode.try" maxLength={13} value={typedPrice} onChange={setTypedPrice} />
            </div>
          </>
        )}
        {form.isSaved && <Alert kind="success" text="pcode.saved" />}
      </CardFields>
    </SettingsCard>
  )
}

interface SymbolProps {
  caption: string
  ariaLabel?: string
  value: string
  onChange: (symbol: string) => void
}

/** A field for a single character. Typing another one replaces it. */
function SymbolField({ caption, ariaLabel, value, onChange }: SymbolProps) {
  const { cls } = useUiLanguage()
  return (
    <label className="min-w-0 text-center">
      <span className={`block text-muted ${cls('sm')}`}>{caption}</span>
      <input
        dir="ltr"
        aria-label={ariaLabel}
        autoComplete="off"
        autoCapitalize="characters"
        value={value}
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => onChange([...target.value.trim().toUpperCase()].at(-1) ?? '')}
        className="min-h-12 w-full rounded-control border border-edge bg-surface text-center font-mono text-lg font-bold text-ink outline-none ring-emerald/25 focus:border-emerald-deep focus:ring-2"
      />
    </label>
  )
}

interface Preview {
  answer?: PriceCodePreview
  error?: unknown
  retry: () => void
}

function PreviewCodes({ answer, error, retry }: Preview) {
  const { ur, pick, cls } = useUiLanguage()
  if (error instanceof ApiError && error.status === 422)
    return <p className={`font-semibold text-payable ${cls('md')}`}>{pick('pcode.bad')}</p>
  // Any other error, such as a lost connection, doesn't mean that the typed code is wrong.
  if (error) return <LoadState error={error} retry={retry} />
  if (!answer) return <p className="text-muted">…</p>
  return (
    <>
      {answer.codes.map(({ amount, code }, index) => (
        <p key={index} className="flex flex-wrap items-center justify-between gap-x-3">
          <span className="number text-muted">{formatMoney(amount)}</span>
          <bdi dir="ltr" className="font-mono text-xl font-bold wrap-anywhere">
            {code}
          </bdi>
        </p>
      ))}
      {/* The symbols that stand both for a digit and for lakh, thousand or hundred. */}
      {answer.overlap.length > 0 && (
        <p className={`text-muted ${cls('sm')}`}>
          {pick('pcode.overlap')} {answer.overlap.join(ur ? '، ' : ', ')}
        </p>
      )}
    </>
  )
}

/** Loads the price codes of some sample prices when the user has stopped typing. The last ones stay until the new ones arrive. */
function usePriceCodePreview(pattern: PriceCodePattern | null, typedPrice: number): Preview {
  const [state, setState] = useState<Omit<Preview, 'retry'>>({})
  const [attempt, setAttempt] = useState(0)
  const amounts = [285_000, 45_000, 12_500, 950, ...(typedPrice > 0 && typedPrice < 1e10 ? [typedPrice] : [])]
  const requestJson = pattern && JSON.stringify({ pattern, amounts })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed `attempt` sends the same request again
  useEffect(() => {
    if (!requestJson) return setState({})
    let isLatest = true
    const timer = setTimeout(() => {
      apiPost('/api/v1/labels/price-code/preview', JSON.parse(requestJson)).then(
        (answer) => isLatest && setState({ answer }),
        (error) => isLatest && setState({ error }),
      )
    }, 300)
    return () => {
      isLatest = false
      clearTimeout(timer)
    }
  }, [requestJson, attempt])
  return { ...state, retry: () => setAttempt(attempt + 1) }
}
