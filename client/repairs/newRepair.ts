import { useNavigate } from 'react-router'
import type { Party } from '../../contract/parties.ts'
import type { LabSending } from '../../contract/repairs/labs.ts'
import type { FaultCode, NewRepair } from '../../contract/repairs/repairs.ts'
import type { ReceivedItem } from '../../contract/repairs/values.ts'
import { useIsMounted, useResumeIfSending } from '../foundation/connection/entries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { printDocument } from '../foundation/documents/index.ts'
import { useDraftedEntry } from '../foundation/drafts.ts'
import { type DayOrOffset, resolveDay } from '../foundation/today.ts'
import { findFaultNames } from './record.tsx'

/**
 * Returns the initial values of the form. Everything that the user types is stored as text. A `DayOrOffset` is a date, or a number
 * of days from today. `labReturnDay`: the day on which the lab will return the phone. `receivedItems`: what the customer leaves with his
 * phone, such as the charger.
 */
export const newRepairForm = () => ({
  customer: null as Party | null,
  phoneName: '',
  faults: [] as string[],
  faultText: '',
  repairer: undefined as 'shop' | 'lab' | undefined,
  technician: '',
  lab: null as Party | null,
  labTask: '',
  labQuote: '',
  labReturnDay: 2 as DayOrOffset,
  estimate: '',
  advance: '',
  readyBy: 1 as DayOrOffset,
  imei: '',
  receivedItems: [] as ReceivedItem[],
})
export type RepairForm = ReturnType<typeof newRepairForm>

/** Returns the request that saves the repair. `unitId`: set if the phone belongs to the shop, and not to a customer. */
function buildRepairRequest(form: RepairForm, unitId: string | null): NewRepair {
  const { customer, imei, faultText, technician } = form
  const readyBy = resolveDay(form.readyBy)
  return {
    ...(unitId
      ? { device_id: unitId }
      : {
          party_id: customer!.id,
          device_desc: form.phoneName,
          advance: Number(form.advance),
          ...(imei && { imei }),
        }),
    fault_codes: form.faults,
    received_accessories: unitId ? [] : form.receivedItems,
    estimate: Number(form.estimate),
    ...(faultText && { fault_text: faultText }),
    ...(readyBy && { promised_at: readyBy }),
    ...(form.repairer === 'shop' && technician && { technician_id: technician }),
  }
}

/**
 * Returns the request that sends the phone to a lab. If the user hasn't typed what the lab should do, it gets the list of faults.
 */
function buildLabRequest(form: RepairForm, faultCodes: FaultCode[] | undefined): LabSending {
  const faultNames = [
    ...form.faults.map((code) => findFaultNames(code, faultCodes).en),
    form.faultText.trim(),
  ]
  const problem = form.labTask.trim() || faultNames.filter(Boolean).join(', ')
  const expectedBack = resolveDay(form.labReturnDay)
  return {
    lab_party_id: form.lab!.id,
    quoted_cost: Number(form.labQuote),
    ...(problem && { problem }),
    ...(expectedBack && { expected_back: expectedBack }),
  }
}

/**
 * Saves a new repair, sends the phone to its lab and prints the slip. If sending fails, the next try doesn't save the repair
 * again. The returned `savedRepair` is the saved repair.
 */
export function useSaveNewRepair(
  form: RepairForm,
  unitId: string | null,
  faultCodes: FaultCode[] | undefined,
) {
  const navigate = useNavigate()
  const isMounted = useIsMounted()
  const entry = useDraftedEntry('repair.')
  const createRepair = useShopMutation('POST', () => '/api/v1/repairs', { entry, hasReceipt: true })
  const sendToLab = useShopMutation(
    'POST',
    ({ id }: { id: string; trip: LabSending }) => `/api/v1/repairs/${id}/lab`,
    {
      body: ({ trip }) => trip,
    },
  )
  const isPending = createRepair.isPending || sendToLab.isPending
  const openRepair = ({ id }: { id: string }) => navigate(`/repairs/${id}`, { replace: true })
  // If the user returns while the repair is still being saved, wait for the answer and open the repair. Don't send the phone to the
  // lab or print the slip again: the code of the form that he left still does both.
  useResumeIfSending(entry, () =>
    createRepair.mutate(buildRepairRequest(form, unitId), { onSuccess: openRepair }),
  )

  async function saveNewRepair() {
    if (isPending) return
    try {
      const { id } = createRepair.data ?? (await createRepair.mutateAsync(buildRepairRequest(form, unitId)))
      if (form.repairer === 'lab')
        await sendToLab.mutateAsync({ id, trip: buildLabRequest(form, faultCodes) })
      // Ignore printing errors. The repair is saved, and the slip can be printed again on its page.
      if (!unitId) printDocument(`/api/v1/repairs/${id}/job-sheet`).catch(() => {})
      if (isMounted.current) openRepair({ id })
    } catch {
      // The form shows the returned `error`.
    }
  }
  return {
    saveNewRepair,
    savedRepair: createRepair.data,
    isPending,
    error: createRepair.error ?? sendToLab.error,
  }
}
