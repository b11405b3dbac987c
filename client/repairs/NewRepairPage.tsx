/*
 * Draws the form for a new repair and hands its values to the hook that saves it. All fields live
 * in one draft object, and a small function gives each input, also those in the child components,
 * its value and its setter. A unit id in the URL switches the form to a phone of the shop:
 * customer, phone name, advance and the extra details are then left out. Saving can stop halfway,
 * with the repair stored but not yet sent to the lab, and the form then locks all but the choice
 * of repairer.
 */
import { Microscope, Plus, Printer, Wrench } from 'lucide-react'
import { useState } from 'react'
import { useSearchParams } from 'react-router'
import { receivedItems } from '../../contract/repairs/values.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useDeviceQuery } from '../foundation/connection/reads.ts'
import { useDraftFields, useFormKey } from '../foundation/drafts.ts'
import {
  AmountField,
  ChipButton,
  ChoiceCards,
  ChoiceChips,
  Column,
  Columns,
  DateField,
  Form,
  ImeiField,
  LabelledSelect,
  LoadState,
  Notice,
  PageHeader,
  SaveButton,
  Text,
  TextField,
  toggleValue,
} from '../foundation/kit/index.ts'
import { withValues } from '../foundation/text/translator.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { resolveDay, useToday } from '../foundation/today.ts'
import { PartyPicker } from '../parties/PartyPicker.tsx'
import { newRepairForm, type RepairForm, useSaveNewRepair } from './newRepair.ts'
import { LtrText, useFaultCodesQuery } from './record.tsx'

/** Returns the value and `onChange` of a form field. */
type FieldPropsFunction = <Name extends keyof RepairForm>(
  name: Name,
) => { value: RepairForm[Name]; onChange: (value: RepairForm[Name]) => void }

/** `value`: the number of days from today. */
const readyByChoices = [
  { value: 0, text: 'counter.today' },
  { value: 1, text: 'counter.tomorrow' },
  { value: 3, text: 'counter.in3days' },
] as const

/** Enters a new repair: of a customer's phone, or of a unit that belongs to the shop, with `?device=` in the URL. */
export const NewRepairPage = () => <NewRepair key={useFormKey()} />

/**
 * Two modes hang on `unitId`: null means a customer's phone. In the other mode the save button
 * also stays disabled until the unit has loaded, so nothing is sent for a unit that can't be
 * shown.
 */
function NewRepair() {
  // `||` turns an empty `?device=` into null as well, so both count as a customer's phone.
  const unitId = useSearchParams()[0].get('device') || null
  const unitQuery = useDeviceQuery(unitId)
  const faultCodesQuery = useFaultCodesQuery()
  const [form, setForm] = useDraftFields('repair.', newRepairForm)
  // Meant to be spread into an input. The name ties the value to its type, so a field can't be
  // given the value of another.
  const fieldProps: FieldPropsFunction = (name) => ({
    value: form[name],
    // Builds on the current form, not on the one from this render, so two changes made before the
    // next render are both kept.
    onChange: (value) => setForm((current) => ({ ...current, [name]: value })),
  })
  // The chips write a number of days into this field and the date input writes what it was given,
  // so it holds either form.
  const readyByField = fieldProps('readyBy')
  // Chips and date input are compared by the resolved day. Tapping "tomorrow" stores 1 and the
  // date input shows that day; picking the same day there lights up the "tomorrow" chip.
  const readyByDay = resolveDay(readyByField.value)
  const today = useToday()
  const { saveNewRepair, savedRepair, ...requestState } = useSaveNewRepair(form, unitId, faultCodesQuery.data)
  // The order matters: the first entry that is true is the one the save button gets. For a unit of
  // the shop the first two are always false, so with no fault chosen and no fault text it is
  // `counter.whatProblem`. Text of spaces alone counts as missing, and a lab is asked for only
  // when the lab is chosen.
  const missingFields = {
    'repair.customer': !unitId && !form.customer,
    'counter.phoneName': !unitId && !form.phoneName.trim(),
    'counter.whatProblem': !form.faults.length && !form.faultText.trim(),
    'rwho.title': !form.repairer,
    'rwho.labName': form.repairer === 'lab' && !form.lab,
  }
  // The keys are text names, so they come out in the order written above. The result is undefined
  // once nothing is missing.
  const missingField = Object.entries(missingFields).find(([, isMissing]) => isMissing)?.[0]
  // If the repair is saved but sending the phone to the lab has failed, the user can only change the lab and try again.
  const repairFieldsetProps = { disabled: Boolean(savedRepair), className: 'min-w-0 space-y-4' }
  return (
    <div className="space-y-4">
      <PageHeader title="counter.rTitleNew" help="repair.new" />
      <Form onSubmit={saveNewRepair}>
        <Columns>
          <Column>
            <fieldset {...repairFieldsetProps}>
              {unitId ? (
                <Notice tone="repair" title="repair.ownStock">
                  <b className="block text-lg">
                    <bdi>
                      {unitQuery.data ? `${unitQuery.data.brand_name} ${unitQuery.data.model_name}` : '…'}
                    </bdi>
                  </b>
                  {unitQuery.data?.imei1 && <LtrText>{unitQuery.data.imei1}</LtrText>}
                </Notice>
              ) : (
                <>
                  <PartyPicker kind="customer" label="repair.customer" {...fieldProps('customer')} />
                  <TextField
                    label="counter.phoneName"
                    help="repair.device"
                    maxLength={150}
                    {...fieldProps('phoneName')}
                  />
                </>
              )}
              {unitQuery.error && <LoadState error={unitQuery.error} retry={unitQuery.refetch} />}
              <ChoiceChips
                label="counter.whatProblem"
                help="repair.faults"
                options={(faultCodesQuery.data ?? []).map(({ code, en, ur }) => ({
                  value: code,
                  text: { en, ur },
                }))}
                value={form.faults}
                onChange={(code) => fieldProps('faults').onChange(toggleValue(form.faults, code))}
              />
              {!faultCodesQuery.data && (
                <LoadState error={faultCodesQuery.error} retry={faultCodesQuery.refetch} />
              )}
              <TextField
                label="counter.otherProblem"
                help="repair.faultText"
                maxLength={500}
                {...fieldProps('faultText')}
              />
            </fieldset>
          </Column>
          <Column>
            <RepairerChoice fieldProps={fieldProps} />
            <fieldset {...repairFieldsetProps}>
              <div className="grid grid-cols-2 items-end gap-3">
                <AmountField
                  compact
                  label="counter.estimateCost"
                  help="repair.estimate"
                  {...fieldProps('estimate')}
                />
                {!unitId && (
                  <AmountField
                    compact
                    label="counter.advanceTaken"
                    help="repair.advance"
                    {...fieldProps('advance')}
                  />
                )}
              </div>
              <ChoiceChips
                label="counter.whenReady"
                help="repair.promised"
                options={readyByChoices}
                value={readyByChoices.find(({ value }) => resolveDay(value) === readyByDay)?.value}
                onChange={readyByField.onChange}
              />
              <DateField
                label="common.date"
                min={today}
                value={readyByDay}
                onChange={readyByField.onChange}
              />
              {!unitId && <MoreDetails fieldProps={fieldProps} />}
            </fieldset>
            {savedRepair && requestState.error && (
              <Notice title={withValues('repair.savedNotSent', { no: savedRepair.no })} />
            )}
            <SaveButton
              mutation={requestState}
              text={unitId ? 'rwho.send' : 'counter.saveAndPrint'}
              icon={unitId ? <Wrench size={20} /> : <Printer size={20} />}
              missingField={missingField}
              disabled={Boolean(unitId) && !unitQuery.data}
            />
            {!form.repairer && <Text text="rwho.pick" size="sm" tone="muted" align="center" />}
          </Column>
        </Columns>
      </Form>
    </div>
  )
}

/**
 * Asks who repairs the phone and then shows only the fields for that answer. Switching hides the
 * other fields but doesn't clear them here, so their values return when the user switches back.
 */
function RepairerChoice({ fieldProps }: { fieldProps: FieldPropsFunction }) {
  const { pick } = useUiLanguage()
  // Loaded whichever repairer is chosen, so the list may be ready before "shop" is tapped. Its
  // error is shown only under that choice, where the list is used.
  const techniciansQuery = useShopQuery('/api/v1/repairs/technicians')
  const repairerField = fieldProps('repairer')
  // May hold something other than a finished date, so it goes through `resolveDay` before the date
  // input shows it.
  const returnDayField = fieldProps('labReturnDay')
  return (
    <>
      <ChoiceCards
        label="rwho.title"
        help="rwho.choice"
        columns={2}
        options={[
          { value: 'shop', text: 'rwho.shop', hint: 'rwho.shopHint', icon: <Wrench size={20} /> },
          { value: 'lab', text: 'rwho.lab', hint: 'rwho.labHint', icon: <Microscope size={20} /> },
        ]}
        value={repairerField.value}
        onChange={(chosenRepairer: 'shop' | 'lab') => repairerField.onChange(chosenRepairer)}
      />
      {repairerField.value === 'shop' && (
        <LabelledSelect
          label="rwho.tech"
          emptyChoiceText="rwho.anyTech"
          options={(techniciansQuery.data ?? []).map(({ id, name }) => ({ value: id, text: { en: name } }))}
          {...fieldProps('technician')}
        />
      )}
      {repairerField.value === 'shop' && techniciansQuery.error && (
        <LoadState error={techniciansQuery.error} retry={techniciansQuery.refetch} />
      )}
      {repairerField.value === 'lab' && (
        <div className="card space-y-3 p-3">
          <PartyPicker kind="technician" label="rwho.labName" {...fieldProps('lab')} />
          <TextField
            label="rwho.labProblem"
            placeholder={pick('rwho.labProblemPh')}
            maxLength={500}
            {...fieldProps('labTask')}
          />
          <div className="grid grid-cols-2 items-end gap-3">
            <AmountField compact label="rwho.labQuote" {...fieldProps('labQuote')} />
            <DateField
              label="rwho.labBack"
              value={resolveDay(returnDayField.value)}
              onChange={returnDayField.onChange}
            />
          </div>
        </div>
      )}
    </>
  )
}

/**
 * Keeps the rarely needed fields behind a button. Once opened they stay open, as nothing here sets
 * the state back.
 */
function MoreDetails({ fieldProps }: { fieldProps: FieldPropsFunction }) {
  const receivedItemsField = fieldProps('receivedItems')
  // Read only when this component mounts: a draft that already has an IMEI or one received item
  // starts open, so entered values are not hidden. Clearing them later doesn't close the fields.
  const [isOpen, setOpen] = useState(Boolean(fieldProps('imei').value || receivedItemsField.value.length))
  if (!isOpen)
    return <ChipButton icon={<Plus size={16} />} text="counter.moreDetails" onClick={() => setOpen(true)} />
  return (
    <>
      <ImeiField label="repair.imei" {...fieldProps('imei')} />
      <ChoiceChips
        label="repair.received"
        help="repair.received"
        options={receivedItems.map((value) => ({ value, text: `repair.acc.${value}` as const }))}
        value={receivedItemsField.value}
        onChange={(item) => receivedItemsField.onChange(toggleValue(receivedItemsField.value, item))}
      />
    </>
  )
}
