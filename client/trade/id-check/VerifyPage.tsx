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
  ListRow,
  LoadState,
  PageHeader,
  SaveButton,
  TextField,
  useReason,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useIsReadingCnic } from '../../parties/cnic/CnicPhotoReader.tsx'
import { DeclarationCard, PtaCard, SellerCard, StolenPhoneCard } from './CheckCards.tsx'
import { CheckOutcome } from './CheckOutcome.tsx'
import { PastCheck } from './PastCheck.tsx'
import { SavedResult } from './SavedResult.tsx'
import { forgetSaved, uploadsOf } from './storedPictures.ts'
import { toneOf } from './verdict.ts'

/** The ID check of a used phone: who sold it to the shop, and whether it was stolen. */
export function VerifyPage() {
  const { id = '' } = useParams()
  const at = useSearchParams()[0].get('at')
  const visit = useFormKey(id)
  const unit = useDeviceQuery(id)
  // `null`: there is no check yet. `at` selects the check of an earlier event in the phone's history.
  const saved: UseQueryResult<SavedVerification | null> = useShopQuery(
    `/api/v1/devices/${id}/verification${queryString({ at })}`,
    { nullIfMissing: true },
  )
  const [answer, setAnswer] = useState<VerificationResult>()
  const show = (next?: VerificationResult) => {
    setAnswer(next)
    window.scrollTo(0, 0)
  }
  return (
    <div className="space-y-4">
      <PageHeader title="verify.title" help="idcheck" />
      {/* Show no empty form if the check couldn't be loaded: saving it would overwrite the real one. */}
      {!unit.data || saved.data === undefined ? (
        <LoadState
          error={unit.error ?? saved.error}
          retry={() => Promise.all([unit.refetch(), saved.refetch()])}
        />
      ) : saved.data?.is_past ? (
        <PastCheck unit={unit.data} check={saved.data} at={at} />
      ) : answer ? (
        <CheckOutcome unit={unit.data} answer={answer} onEdit={() => show()} />
      ) : (
        <CheckForm key={visit} unit={unit.data} saved={saved.data} onSaved={show} />
      )}
    </div>
  )
}

const nothingChecked: Verification = {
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

const whatWasSaid = ({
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
  saved: SavedVerification | null
  onSaved: (answer: VerificationResult) => void
}

interface Changes extends Partial<Verification> {
  /** The state token of the check when the user began to change it. */
  seen?: string | null
}

function CheckForm({ unit, saved, onSaved }: Props) {
  const mayOverride = useIsOwnerOrManager() && unit.verification_status !== 'clear'
  const [isOverriding, setOverriding] = useState(false)
  // Only the changed fields. They are saved as a draft, because a phone with little memory may close the page while its camera is
  // open.
  const draft = `check.${unit.id}`
  const [{ seen, ...changes }, setChanges] = useDraftState<Changes>(draft, {})
  const clearDrafts = useClearDrafts(draft)
  const token = saved?.check_token ?? null
  const set = (more: Partial<Verification>) => setChanges((before) => ({ seen: token, ...before, ...more }))
  const goOnFromNow = () => setChanges(({ seen, ...before }) => before)
  // By default, the seller is the one on the purchase bill.
  const before = saved ? whatWasSaid(saved) : { ...nothingChecked, seller_party_id: unit.source_party_id }
  const check = { ...before, ...changes }

  const [picked, setPicked] = useState<Party | null>(null)
  const named = usePartyQuery(check.seller_party_id).data
  const seller = picked?.id === check.seller_party_id ? picked : named
  const chooseSeller = (party: Party | null) => {
    setPicked(party)
    // If the CNIC is that of the previous seller, clear it.
    set({ seller_party_id: party?.id ?? null, ...(seller?.cnic === check.cnic_no && { cnic_no: null }) })
  }

  const soldTo = saved?.bought_in ? saved : null
  const cnic = check.cnic_no || soldTo?.seller?.cnic || seller?.cnic || null
  // Wait for uploads and for the CNIC to be read, or the check would be saved without them.
  const isOnItsWay = [useIsMutating(uploadsOf(unit.id)) > 0, useIsReadingCnic() && !cnic].includes(true)
  const write = useShopMutation('PUT', () => `/api/v1/devices/${unit.id}/verification`)
  const drawn = useRef<() => Promise<string>>(null)
  const save = async () => {
    // If the upload fails, the signature pad shows the error and keeps the drawing.
    const signature = await drawn.current?.().catch(() => null)
    if (signature === null) return
    const whole = {
      ...check,
      ...(signature && { declaration_path: signature, declaration_signed: true }),
      cnic_no: cnic,
      egadget_ref: check.egadget_ref || null,
      pta_result: check.pta_checked ? (check.pta_result ?? unit.pta_status) : null,
      physical_notes: check.physical_notes || null,
      check_token: seen === undefined ? token : seen,
    }
    const forget = () => {
      clearDrafts()
      forgetSaved(whole)
    }
    write
      .mutateAsync(whole, {
        // Somebody else has changed the check: load it again, and keep the changes made here.
        onError(error) {
          if (!isPreviewStale(error)) return
          goOnFromNow()
          void refreshShopData()
        },
        onSuccess: onSaved,
      })
      // Clear the drafts even if the user has left the page.
      .then(forget, () => {})
  }

  const card = { unit, check, set }
  return (
    <Columns>
      <Column>
        <UnitRow unit={unit} />
        <SellerCard {...card} saved={before} seller={seller} onSeller={chooseSeller} soldTo={soldTo} />
      </Column>
      <Column>
        <StolenPhoneCard {...card} />
        {takesImei(unit) && <PtaCard {...card} />}
        <DeclarationCard {...card} drawn={drawn} draft={`${draft}.signature`} />
        {saved && <SavedResult saved={saved} />}
        <SaveButton write={write} loading={write.isPending || isOnItsWay} onClick={save} />
        {mayOverride && (
          <WithHelp help="stock.verify.override">
            <Button
              full
              variant="secondary"
              size="md"
              text="verify.override"
              onClick={() => {
                // Skipping the check changes its state token. Use the new token, or the next save would be refused.
                goOnFromNow()
                setOverriding(true)
              }}
            />
          </WithHelp>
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
      title={`${unit.brand_name} ${unit.model_name}`}
      sub={<span className="number">{unit.imei1}</span>}
      right={
        <Badge
          text={`stock.verification.${unit.verification_status}`}
          tone={toneOf(unit.verification_status)}
        />
      }
    />
  </CardList>
)

function OverrideSheet({ unit, onSaved, onClose }: Omit<Props, 'saved'> & { onClose: () => void }) {
  const { reason, isMissing, field } = useReason(minOverrideReasonLength)
  const override = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/verification/override`)
  return (
    <BottomSheet open onClose={onClose} title="verify.override">
      <Form onSubmit={() => override.mutate({ reason }, { onSuccess: (answer) => onSaved(answer) })}>
        <TextField
          {...field}
          label="verify.overrideReason"
          help="stock.verify.overrideReason"
          autoFocus
          maxLength={500}
        />
        <SaveButton write={override} variant="danger" text="common.confirm" disabled={isMissing} />
      </Form>
    </BottomSheet>
  )
}
