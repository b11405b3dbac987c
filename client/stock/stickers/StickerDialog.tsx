/*
 * Lets the user choose the size, fields and copies of stickers for the given units or items, then
 * prints them or shares them as a PDF. Changes live in the state of `useStickerPrefs`, and the URL
 * is built anew from them on each render, so printing and sharing both follow what is on screen.
 * Nothing is stored until `savePrefs` runs: it is the click handler of the remember button and is
 * also handed to `print.start`. It writes to this device first and then, for an owner, to the
 * shop.
 */
import { Check, Printer } from 'lucide-react'
import { useState } from 'react'
import { defaultCodeWord } from '../../../contract/settings/price-code.ts'
import type { ShopSettings, StickerPrefs } from '../../../contract/settings/settings.ts'
import { maxStickers, stickerSizes } from '../../../contract/stock/lists.ts'
import { apiPatch } from '../../foundation/connection/requests.ts'
import { useIsOwnerOrManager, useSession } from '../../foundation/connection/session.ts'
import { SharePdfPanel, usePrinting } from '../../foundation/documents/index.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  ChoiceChips,
  FieldLabel,
  Form,
  HelpButton,
  Notice,
  NumberField,
  SaveButton,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { type TextValue, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { StickerFields } from './StickerFields.tsx'
import {
  canPrint,
  isCodedPrice,
  isValidHeight,
  isValidWidth,
  minStickerHeight,
  minStickerWidth,
  type StickerKind,
  stickerPath,
  useStickerPrefs,
  writeStickerPrefs,
} from './stickerPrefs.ts'

interface Props {
  /**
   * Decides which fields are offered and whether the URL names a source for the barcode.
   */
  kind: StickerKind
  ids: string[]
  open: boolean
  onClose: () => void
}

export const StickerDialog = ({ open, onClose, ...formProps }: Props) => (
  <BottomSheet open={open} onClose={onClose} title="label.title">
    <StickerForm {...formProps} />
  </BottomSheet>
)

function StickerForm({ kind, ids }: Pick<Props, 'kind' | 'ids'>) {
  const { pick } = useUiLanguage()
  const { shop, prefs, setPrefs } = useStickerPrefs()
  // `StickerFields` keeps fields selected that it doesn't offer, so the prefs of other staff can
  // still contain a coded price, for example from the owner's choices for the shop. The role must
  // therefore be checked again before `PriceCodeNote` shows the code word.
  const mayPrintCodedPrices = useIsOwnerOrManager()
  // Only an owner's choices go to the shop. `readStickerPrefs` uses them as defaults on devices
  // that have saved none of their own.
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  const [isSaved, setSaved] = useState(false)
  // Merges the changes into the prefs of the current render, so two calls in one event would lose
  // the first change. Clearing `isSaved` turns the button's text from saved back to remember,
  // because the screen now differs from what was stored.
  const changePrefs = (changes: Partial<StickerPrefs>) => {
    setPrefs({ ...prefs, ...changes })
    setSaved(false)
  }

  async function savePrefs() {
    // Comes before the request, so the choices are kept even when the shop can't be reached. It
    // also passes the prefs to each mounted `useStickerPrefs`, including the one in this form.
    writeStickerPrefs(prefs)
    if (isOwner)
      // Ignore an error: the choices are saved on this device, and the stickers must be printed anyway.
      await apiPatch('/api/v1/shops/current', { label_prefs: prefs }).catch(() => {})
    setSaved(true)
  }

  // For kind `items`, ids `a` and `b`, one copy and size `50x30`, this gives
  // `/api/v1/labels/items?ids=a,b&copies=1&fields=…&size=50x30`. A custom size sends `w` and `h`
  // instead of `size`.
  const path = stickerPath(kind, ids, prefs)
  const print = usePrinting()
  // Counts the ids without the copies: 10 units with 5 copies count as 10 here.
  const hasTooManyStickers = ids.length > maxStickers
  // Needs at least one field and, for a custom size, a valid width and height. The submit handler
  // checks it as well as the print button.
  const isReady = canPrint(prefs) && !hasTooManyStickers
  return (
    <Form focus={false} onSubmit={() => isReady && print.start(path, savePrefs)}>
      <div className="flex items-center gap-1">
        <Text text={withValues('label.count', { n: formatWhole(ids.length) })} bold />
        <HelpButton term="label.sheet" size="sm" />
      </div>
      {hasTooManyStickers && <Notice title={withValues('label.tooMany', { n: maxStickers })} />}
      <SizeChoice prefs={prefs} onChange={changePrefs} />
      <div className="space-y-2">
        <FieldLabel label="label.fields" help="label.fields" />
        <StickerFields kind={kind} prefs={prefs} onChange={changePrefs} />
      </div>
      {mayPrintCodedPrices && shop && !isTooLowForCodedPrices(prefs) && prefs.fields.some(isCodedPrice) && (
        <PriceCodeNote shop={shop} />
      )}
      <ChoiceChips
        label="label.copies"
        help="label.copies"
        options={[1, 2, 3, 5, 10].map((value) => ({ value, text: { en: `${value}` } }))}
        value={prefs.copies}
        onChange={(copies) => changePrefs({ copies })}
      />
      <SaveButton mutation={print} text="label.print" icon={<Printer size={20} />} disabled={!isReady} />
      <SharePdfPanel path={path} name={`stickers-${ids.length}`} title={pick('label.title')} picker={false} />
      <WithHelp help="label.remember">
        <Button
          type="button"
          variant="ghost"
          size="md"
          full
          text={isSaved ? 'label.saved' : 'label.remember'}
          icon={isSaved && <Check size={18} />}
          onClick={savePrefs}
        />
      </WithHelp>
    </Form>
  )
}

/**
 * Sizes such as `50x30` become `50 × 30 mm` and need no translation. The two named sizes have keys
 * of their own in the translations.
 */
function stickerSizeLabel(size: string): TextValue {
  if (size === 'a4' || size === 'custom') return `label.${size}`
  return { en: `${size.replace('x', ' × ')} mm` }
}

/**
 * Also appears when a side is above the maximum, but only the lower limit is passed to the text. A
 * change to `maxStickerSide` therefore doesn't reach this message by itself.
 */
const sizeRangeError = (min: number) => withValues('label.between', { n: min })

/** Whether the sticker is less than 22 mm high, which leaves no room for the coded prices. */
const isTooLowForCodedPrices = ({ size, h }: StickerPrefs) =>
  size === 'custom' && Number(h) > 0 && Number(h) < 22

function SizeChoice({
  prefs,
  onChange,
}: {
  prefs: StickerPrefs
  onChange: (changes: Partial<StickerPrefs>) => void
}) {
  // `w` and `h` hold the text as typed and stay in the prefs while a preset size is chosen, so
  // going back to `custom` brings them back. An empty field counts as 0 and shows the error, as
  // does the `4` on the way to typing `45`.
  const { size, w, h } = prefs
  return (
    <>
      <ChoiceChips
        label="label.size"
        help="label.size"
        options={[...stickerSizes, 'custom'].map((value) => ({ value, text: stickerSizeLabel(value) }))}
        value={size}
        onChange={(size) => onChange({ size })}
      />
      {size === 'custom' && (
        <div className="grid grid-cols-2 gap-3">
          <NumberField
            label="label.width"
            help="label.customSize"
            decimals={1}
            maxLength={5}
            value={w}
            onChange={(w) => onChange({ w })}
            {...(!isValidWidth(w) && { error: sizeRangeError(minStickerWidth) })}
          />
          <NumberField
            label="label.height"
            help="label.customSize"
            decimals={1}
            maxLength={5}
            value={h}
            onChange={(h) => onChange({ h })}
            {...(!isValidHeight(h) && { error: sizeRangeError(minStickerHeight) })}
          />
        </div>
      )}
      {isTooLowForCodedPrices(prefs) && <Text text="label.shortNote" size="sm" tone="gold" />}
    </>
  )
}

/**
 * A shop with its own `price_code` gets a plain note without a code word. Otherwise the shop's
 * word is shown, or the default one if that is missing or empty.
 */
function PriceCodeNote({ shop }: { shop: ShopSettings }) {
  const { pick } = useUiLanguage()
  if (shop.price_code) return <Notice tone="plain">{pick('label.codeOwn')}</Notice>
  return (
    <Notice tone="plain" help="label.costCode">
      {pick('label.codeHint')}{' '}
      <b className="number tracking-widest">{shop.label_code_word || defaultCodeWord}</b>
    </Notice>
  )
}
