import { useState } from 'react'
import { listTradedCategories, takesImei } from '../../../contract/stock/values.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { useClearDrafts, useDraftState } from '../../foundation/drafts.ts'
import { digitsOnly } from '../../foundation/format/index.ts'
import { Form, MarkSheetFilledIn, type MutationState } from '../../foundation/kit/index.ts'
import { changedFields } from '../../foundation/mergeChanges.ts'
import { PriceHintCard } from '../units/PriceHintCard.tsx'
import { BrandAndModel } from './Catalogue.tsx'
import { ConditionFields, LockCheckBlock, NetworkFields } from './Condition.tsx'
import {
  BoxItems,
  MoreDetails,
  PriceFields,
  RarelyNeededFields,
  SaveBar,
  ShelfField,
  WarrantyField,
} from './Details.tsx'
import { FurtherUnitsFields, useFurtherUnits } from './FurtherUnits.tsx'
import { BarcodeFields, CategoryFields, ImeiAndSerialFields } from './Identity.tsx'
import type { DeviceFormLine, LineProps } from './line.ts'
import { useLineChecks } from './lineChecks.ts'
import { useFillFromEarlierUnits } from './modelLibrary.ts'
import { changesForNewCategory } from './rules.ts'
import { useFillScannedCodes } from './scanned.ts'
import { VariantFields } from './Variants.tsx'

interface Props {
  initialLine: DeviceFormLine
  /** Receives the finished line. The caller must then close the form. */
  onSave: (line: DeviceFormLine) => void
  /** Edits a unit that is in stock. Its category, its prices and the number that identifies it can't be changed here. */
  isStockEdit?: boolean
  /** Edits a line that is already in the caller's list. */
  isExistingLine?: boolean
  /** The other lines in the caller's list. Used to find duplicate numbers. */
  otherLines?: DeviceFormLine[]
  /** The line is saved as a draft under this prefix, so that it survives a reload of the page. */
  draftKey?: string
  /** The user may enter several units with the same details in one line. */
  allowsFurtherUnits?: boolean
  /** The state of the request, if `onSave` sends the unit to the server and doesn't only add it to a list. */
  requestState?: MutationState
}

/**
 * The form for a phone, tablet, watch or laptop. It doesn't save the unit, but returns it to the caller. Pass `key={line.key}`,
 * so that each unit gets a new form.
 */
export function DeviceForm({
  initialLine,
  onSave,
  isStockEdit = false,
  isExistingLine = false,
  otherLines = [],
  draftKey,
  allowsFurtherUnits = false,
  requestState,
}: Props) {
  const [line, setLine] = useDraftState(draftKey ? `${draftKey}.${initialLine.key}` : null, initialLine)
  const changeLine: LineProps['changeLine'] = (changes) => setLine((line) => ({ ...line, ...changes }))
  const clearDrafts = useClearDrafts(draftKey)
  const lineProps = { line, changeLine }
  const [focusesImei] = useState(!initialLine.imei1)

  const offeredCategories = listTradedCategories(useTradeLines())
  // Choose a category that the shop sells, and remove the spaces from a pasted IMEI.
  if (!isStockEdit && offeredCategories[0] && !offeredCategories.includes(line.category))
    changeLine(changesForNewCategory(line, offeredCategories[0]))
  if (!isStockEdit && line.imei1 !== digitsOnly(line.imei1)) changeLine({ imei1: digitsOnly(line.imei1) })

  const offersFurtherUnits = allowsFurtherUnits && !isStockEdit && !isExistingLine
  const furtherUnits = useFurtherUnits(lineProps, offersFurtherUnits, otherLines)
  const isFilledFromLibrary = useFillFromEarlierUnits(line, setLine, !isStockEdit)
  const {
    lookup: numberLookup,
    isDuplicate,
    showsLockCheck,
    invalidFields,
  } = useLineChecks(line, {
    initialLine,
    isStockEdit,
    otherLines,
    furtherUnits,
  })
  useFillScannedCodes(lineProps, furtherUnits, isStockEdit)

  function save() {
    if (invalidFields.length) return
    clearDrafts()
    onSave({ ...line, imei1: takesImei(line) ? digitsOnly(line.imei1) : '', extra_ids: furtherUnits.numbers })
  }

  // The form itself may have changed the category, so this doesn't count as typed by the user.
  const { category, ...userChanges } = changedFields(line, initialLine)
  return (
    <Form onSubmit={save} focus={false}>
      <MarkSheetFilledIn isFilledIn={Object.keys(userChanges).length > 0} />
      {!isStockEdit && <CategoryFields {...lineProps} offeredCategories={offeredCategories} />}
      <ImeiAndSerialFields
        {...lineProps}
        isStockEdit={isStockEdit}
        isDuplicate={isDuplicate}
        lookup={numberLookup}
        focusesImei={focusesImei}
        showsImei2={line.category === 'phone' && !furtherUnits.isEnteringMany}
      />
      {offersFurtherUnits && <FurtherUnitsFields line={line} furtherUnits={furtherUnits} />}
      {!isStockEdit && <BarcodeFields {...lineProps} />}
      <BrandAndModel {...lineProps} />
      <VariantFields {...lineProps} />
      <ConditionFields {...lineProps} />
      {takesImei(line) && <NetworkFields {...lineProps} />}
      {!isStockEdit && (
        <>
          <PriceFields {...lineProps} />
          <PriceHintCard
            modelId={line.model_id}
            storageId={line.storage_id}
            condition={line.condition}
            onUse={(price) => changeLine({ asking_price: String(price) })}
          />
        </>
      )}
      <ShelfField {...lineProps} />
      <WarrantyField {...lineProps} />
      {showsLockCheck && <LockCheckBlock {...lineProps} />}
      <MoreDetails note={isFilledFromLibrary && 'devx.libraryFilled'}>
        <RarelyNeededFields {...lineProps} isStockEdit={isStockEdit} />
      </MoreDetails>
      {!isStockEdit && <BoxItems {...lineProps} />}
      <SaveBar
        invalidFields={invalidFields}
        isExistingLine={isStockEdit || isExistingLine}
        requestState={requestState}
      />
    </Form>
  )
}
