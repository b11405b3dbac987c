import { useState } from 'react'
import { takesImei, tradedCategories } from '../../../contract/stock/values.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { useClearDrafts, useDraftState } from '../../foundation/drafts.ts'
import { digitsOnly } from '../../foundation/format/index.ts'
import { Form, MarkSheetTouched, type Write } from '../../foundation/kit/index.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'
import { useDeviceOptionsQuery } from '../reads.ts'
import { PriceHintCard } from '../units/PriceHintCard.tsx'
import { BrandAndModel } from './Catalogue.tsx'
import { ConditionFields, LockCheckBlock, NetworkFields } from './Condition.tsx'
import {
  BoxItems,
  FurtherFields,
  MoreDetails,
  PriceFields,
  SaveBar,
  ShelfField,
  WarrantyField,
} from './Details.tsx'
import { BarcodeFields, CategoryFields, isNumberTaken, NumberFields, useNumberLookup } from './Identity.tsx'
import { type DeviceFormLine, hasNumber, type LineProps } from './line.ts'
import { ManyPieces, useManyPieces } from './ManyPieces.tsx'
import { useModelLibrary } from './modelLibrary.ts'
import { asCategory, listInvalidFields, needsLockCheck } from './rules.ts'
import { useScannedCodes } from './scanned.ts'
import { VariantFields } from './Variants.tsx'

interface Props {
  initial: DeviceFormLine
  /** The caller closes the form. */
  onSave: (line: DeviceFormLine) => void
  /** A unit in stock is corrected: its kind, its numbers and its prices stay. What would not be saved is not asked. */
  edit?: boolean
  /** A line that the caller already holds is opened again. */
  again?: boolean
  /** The other lines of the caller's list. */
  others?: DeviceFormLine[]
  /** The prefix under which the line survives a reload. */
  draftKey?: string
  /** The caller takes several pieces from one line. */
  many?: boolean
  /** The shop has it already: nothing warns of buying it. */
  owned?: boolean
  /** For a caller that sends the line at once: how that write stands. */
  write?: Write
}

/**
 * Describes a phone, tablet, watch or laptop, and hands the line back: only new brands, models, sizes and colours are saved
 * from here. Each line needs a form of its own: `key={line.key}`.
 */
export function DeviceForm({
  initial,
  onSave,
  edit = false,
  again = false,
  others = [],
  draftKey,
  many = false,
  owned = false,
  write,
}: Props) {
  const [line, setLine] = useDraftState(draftKey ? `${draftKey}.${initial.key}` : null, initial)
  const change: LineProps['change'] = (changes) => setLine((line) => ({ ...line, ...changes }))
  const clearDrafts = useClearDrafts(draftKey)
  const fields = { line, change }
  const [focus] = useState(!initial.imei1)

  const offered = tradedCategories(useTradeLines())
  // A caller's line or an old draft may be of a kind that the shop doesn't trade, or hold an IMEI as it was pasted.
  if (!edit && offered[0] && !offered.includes(line.category)) change(asCategory(line, offered[0]))
  if (!edit && line.imei1 !== digitsOnly(line.imei1)) change({ imei1: digitsOnly(line.imei1) })

  const offersPieces = many && !edit && !again
  const pieces = useManyPieces(fields, offersPieces, others)
  const lookup = useNumberLookup(line, !edit)
  const isTwice = hasNumber(others, takesImei(line) ? line.imei1 : line.serial)
  const isFromLibrary = useModelLibrary(line, setLine, !edit)
  const checksAllLocks = useDeviceOptionsQuery().data?.require_lock_check
  const asksLockCheck = !edit && needsLockCheck(line, checksAllLocks)
  useScannedCodes(fields, pieces, edit)

  const obstacles = listInvalidFields(line, {
    edit,
    mayLackImei: Boolean(initial.unit_id) && takesImei(initial) && !initial.imei1,
    isNumberHeld: isNumberTaken(lookup) || isTwice,
    arePiecesBad: pieces.areBad,
    asksLockCheck,
  })
  function save() {
    if (obstacles.length) return
    clearDrafts()
    onSave({ ...line, imei1: takesImei(line) ? digitsOnly(line.imei1) : '', extra_ids: pieces.numbers })
  }

  // The form itself puts the line into a category that the shop trades.
  const { category, ...entered } = changedFields(line, initial)
  return (
    <Form onSubmit={save} focus={false}>
      <MarkSheetTouched when={Object.keys(entered).length > 0} />
      {!edit && <CategoryFields {...fields} offered={offered} />}
      <NumberFields
        {...fields}
        edit={edit}
        isTwice={isTwice}
        lookup={lookup}
        focus={focus}
        asksImei2={line.category === 'phone' && !pieces.on}
      />
      {offersPieces && <ManyPieces line={line} pieces={pieces} />}
      {!edit && <BarcodeFields {...fields} />}
      <BrandAndModel {...fields} />
      <VariantFields {...fields} />
      <ConditionFields {...fields} />
      {takesImei(line) && <NetworkFields {...fields} />}
      {!edit && (
        <>
          <PriceFields {...fields} />
          <PriceHintCard
            modelId={line.model_id}
            storageId={line.storage_id}
            condition={line.condition}
            onUse={(price) => change({ asking_price: String(price) })}
          />
        </>
      )}
      <ShelfField {...fields} />
      <WarrantyField {...fields} />
      {asksLockCheck && <LockCheckBlock {...fields} owned={owned} />}
      <MoreDetails note={isFromLibrary && 'devx.libraryFilled'}>
        <FurtherFields {...fields} edit={edit} />
      </MoreDetails>
      {!edit && <BoxItems {...fields} />}
      <SaveBar obstacles={obstacles} again={edit || again} write={write} />
    </Form>
  )
}
