import { useState } from 'react'
import { takesImei, tradedCategories } from '../../../contract/stock/values.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { useClearDrafts, useDraftState } from '../../foundation/drafts.ts'
import { digitsOnly } from '../../foundation/format/index.ts'
import { Form, MarkSheetTouched, type MutationState } from '../../foundation/kit/index.ts'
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
  /** Receives the finished line. The caller must then close the form. */
  onSave: (line: DeviceFormLine) => void
  /** Edits a unit that is in stock. Its category, its prices and the number that identifies it can't be changed here. */
  edit?: boolean
  /** Edits a line that is already in the caller's list. */
  again?: boolean
  /** The other lines in the caller's list. Used to find duplicate numbers. */
  others?: DeviceFormLine[]
  /** The line is saved as a draft under this prefix, so that it survives a reload of the page. */
  draftKey?: string
  /** The user may enter several pieces with the same details in one line. */
  many?: boolean
  /** The shop already has the unit, so don't show warnings about buying it. */
  owned?: boolean
  /** Only if the caller sends the unit to the server as soon as it gets it: the state of that request. */
  write?: MutationState
}

/**
 * The form for a phone, tablet, watch or laptop. It doesn't save the unit, but returns it to the caller. Pass `key={line.key}`,
 * so that each unit gets a new form.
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
  // Choose a category that the shop sells, and remove the spaces from a pasted IMEI.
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

  // The form itself may have changed the category, so this doesn't count as typed by the user.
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
