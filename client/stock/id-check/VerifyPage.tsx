import { type UseQueryResult, useIsMutating } from '@tanstack/react-query'
import { useRef, useState } from 'react'
import { useParams, useSearchParams } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import { minOverrideReasonLength } from '../../../contract/reasons.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { SavedVerification, Verification, VerificationResult } from '../../../contract/stock/id-check.ts'
import { takesImei } from '../../../contract/stock/values.ts'
import { queryString, refreshShopData, useShopQuery } from '../../foundation/connection/queries.ts'
import { useDeviceQuery, usePartyQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { isPreviewStale } from '../../foundation/corrections/index.ts'
import { useClearDrafts, useDraftState, useFormKey } from '../../foundation/drafts.ts'
import {
  Badge,
  BottomSheet,
  Button,
  CardList,
  Column,
  Columns,
  Form,
  HelpButton,
  ListRow,
  LoadState,
  PageHeader,
  SaveButton,
  TextField,
  useReason,
} from '../../foundation/kit/index.ts'
import { useIsReadingCnic } from '../../parties/cnic/CnicPhotoReader.tsx'
import { DeclarationCard, PtaCard, SellerCard, StolenPhoneCard } from './CheckCards.tsx'
import { CheckOutcome } from './CheckOutcome.tsx'
import { PastCheck } from './PastCheck.tsx'
import { uploadMutationOptions } from './photoUpload.ts'
import { SavedResult } from './SavedResult.tsx'
import { checkStatusTone } from './verdict.ts'

/** The ID check of a used phone: who sold it to the shop, and whether it was stolen. */
export function VerifyPage() {
  const { id = '' } = useParams()
  const formKey = useFormKey()
  // The number of an event in the phone's history. With it, the page shows the seller's papers of that time.
  const historyEventSeq = useSearchParams()[0].get('at')
  const unitQuery = useDeviceQuery(id)
  // `null`: there is no check yet.
  const checkQuery: UseQueryResult<SavedVerification | null> = useShopQuery(
    `/api/v1/devices/${id}/verification${queryString({ at: historyEventSeq })}`,
    { nullIfMissing: true },
  )
  const [savedResult, setSavedResult] = useState<VerificationResult>()
  const showResult = (newResult?: VerificationResult) => {
    setSavedResult(newResult)
    window.scrollTo(0, 0)
  }
  return (
    <div className="space-y-4">
      <PageHeader title="verify.title" help="idcheck" />
      {/* Show no empty form if the check couldn't be loaded: saving it would overwrite the real one. */}
      {!unitQuery.data || checkQuery.data === undefined ? (
        <LoadState
          error={unitQuery.error ?? checkQuery.error}
          retry={() => Promise.all([unitQuery.refetch(), checkQuery.refetch()])}
        />
      ) : checkQuery.data?.is_past ? (
        <PastCheck unitId={id} check={checkQuery.data} historyEventSeq={historyEventSeq} />
      ) : savedResult ? (
        <CheckOutcome unit={unitQuery.data} savedResult={savedResult} onEdit={() => showResult()} />
      ) : (
        <CheckForm
          key={`${formKey} ${id}`}
          unit={unitQuery.data}
          savedCheck={checkQuery.data}
          onSaved={showResult}
        />
      )}
    </div>
  )
}

const emptyCheck: Verification = {
  seller_party_id: null,
  cnic_no: null,
  cnic_front_path: null,
  cnic_back_path: null,
  seller_photo_path: null,
  thumb_path: null,
  device_photos: [],
  egadget_result: 'not_checked',
  egadget_ref: null,
  pta_checked: false,
  pta_result: null,
  declaration_signed: false,
  declaration_path: null,
  physical_notes: null,
}

/** Leaves out what the server has added to the saved check, so that only the fields of the form remain. */
const toVerificationFields = ({
  result,
  missing,
  override_reason,
  seller,
  check_token,
  bought_in,
  is_past,
  ...check
}: SavedVerification): Verification => check

interface Props {
  unit: Device
  savedCheck: SavedVerification | null
  onSaved: (result: VerificationResult) => void
}

function CheckForm({ unit, savedCheck, onSaved }: Props) {
  const mayOverride = useIsOwnerOrManager() && unit.verification_status !== 'clear'
  const [isOverriding, setOverriding] = useState(false)
  const initialCheck = savedCheck ? toVerificationFields(savedCheck) : emptyCheck
  // Cheap phones throw the page away while the camera is open. The draft keeps the papers that are uploaded already.
  const draftKey = `idCheck.${unit.id}`
  const [changes, setChanges] = useDraftState<Partial<Verification>>(draftKey, {})
  const clearDraft = useClearDrafts(draftKey)
  const changeCheck = (newChanges: Partial<Verification>) =>
    setChanges((previousChanges) => ({ ...previousChanges, ...newChanges }))
  const check = { ...initialCheck, ...changes }

  const [pickedSeller, setPickedSeller] = useState<Party | null>(null)
  const loadedSeller = usePartyQuery(check.seller_party_id).data
  const seller = pickedSeller?.id === check.seller_party_id ? pickedSeller : loadedSeller
  const chooseSeller = (party: Party | null) => {
    setPickedSeller(party)
    // If the CNIC is that of the previous seller, clear it.
    changeCheck({
      seller_party_id: party?.id ?? null,
      ...(seller?.cnic === check.cnic_no && { cnic_no: null }),
    })
  }

  const branchPurchase = savedCheck?.bought_in ? savedCheck : null
  const cnic = check.cnic_no || branchPurchase?.seller?.cnic || seller?.cnic || null
  // Wait for uploads and for the CNIC to be read, or the check would be saved without them.
  const isInputPending = [
    useIsMutating(uploadMutationOptions(unit.id)) > 0,
    useIsReadingCnic() && !cnic,
  ].includes(true)
  const saveMutation = useShopMutation('PUT', () => `/api/v1/devices/${unit.id}/verification`)
  const uploadSignatureRef = useRef<() => Promise<string>>(null)
  const save = async () => {
    // If the upload fails, the signature pad shows the error and keeps the drawing.
    const signaturePath = await uploadSignatureRef.current?.().catch(() => null)
    if (signaturePath === null) return
    const completeCheck = {
      ...check,
      ...(signaturePath && { declaration_path: signaturePath, declaration_signed: true }),
      cnic_no: cnic,
      egadget_ref: check.egadget_ref || null,
      pta_result: check.pta_checked ? (check.pta_result ?? unit.pta_status) : null,
      physical_notes: check.physical_notes || null,
      check_token: savedCheck?.check_token ?? null,
    }
    saveMutation.mutate(completeCheck, {
      // Somebody else has changed the check: load it again, and keep the changes made here.
      onError: (error) => void (isPreviewStale(error) && refreshShopData()),
      onSuccess: (result) => {
        clearDraft()
        onSaved(result)
      },
    })
  }

  const cardProps = { unit, check, changeCheck }
  return (
    <Columns>
      <Column>
        <UnitRow unit={unit} />
        <SellerCard
          {...cardProps}
          seller={seller}
          onSellerChange={chooseSeller}
          branchPurchase={branchPurchase}
        />
      </Column>
      <Column>
        <StolenPhoneCard {...cardProps} />
        {takesImei(unit) && <PtaCard {...cardProps} />}
        <DeclarationCard {...cardProps} uploadSignatureRef={uploadSignatureRef} />
        {savedCheck && <SavedResult savedResult={savedCheck} />}
        <SaveButton
          mutation={saveMutation}
          loading={saveMutation.isPending || isInputPending}
          onClick={save}
        />
        {mayOverride && (
          <Button
            full
            variant="secondary"
            size="md"
            text="verify.override"
            onClick={() => setOverriding(true)}
          />
        )}
        {isOverriding && <OverrideSheet unit={unit} onSaved={onSaved} onClose={() => setOverriding(false)} />}
      </Column>
    </Columns>
  )
}

const UnitRow = ({ unit }: { unit: Device }) => (
  <CardList>
    <ListRow
      wrap
      subUsesFullWidth
      title={`${unit.brand_name} ${unit.model_name}`}
      sub={<span className="number">{unit.imei1}</span>}
      right={
        <Badge
          text={`stock.verification.${unit.verification_status}`}
          tone={checkStatusTone(unit.verification_status)}
        />
      }
      actions={<HelpButton term="device.verification" />}
    />
  </CardList>
)

/** Lets the user allow the sale of a unit whose ID check hasn't passed. He must give a reason. */
function OverrideSheet({ unit, onSaved, onClose }: Omit<Props, 'savedCheck'> & { onClose: () => void }) {
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason(minOverrideReasonLength)
  const overrideMutation = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/verification/override`)
  return (
    <BottomSheet open onClose={onClose} title="verify.override">
      <Form onSubmit={() => overrideMutation.mutate({ reason }, { onSuccess: (result) => onSaved(result) })}>
        <TextField
          {...reasonField}
          label="verify.overrideReason"
          help="stock.verify.overrideReason"
          autoFocus
          maxLength={500}
        />
        <SaveButton
          mutation={overrideMutation}
          variant="danger"
          text="common.confirm"
          disabled={isReasonMissing}
        />
      </Form>
    </BottomSheet>
  )
}
