import { useIsMutating } from '@tanstack/react-query'
import { ExternalLink, FileSignature, IdCard, MessageSquare, ShieldCheck, Signal } from 'lucide-react'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { SavedVerification, Verification } from '../../../contract/stock/id-check.ts'
import { ptaAnswers } from '../../../contract/stock/values.ts'
import {
  ButtonLink,
  Card,
  Checkbox,
  CnicField,
  DotSeparated,
  ErrorNote,
  HelpButton,
  InlineButton,
  KeyValueRow,
  SegmentedChoice,
  Text,
  TextArea,
  TextField,
} from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { CnicPhotoReader } from '../../parties/cnic/CnicPhotoReader.tsx'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import { registrationSmsLink } from '../units/PtaCheck.tsx'
import { usePrintDeclaration } from './declaration.ts'
import { PhotoTile } from './PhotoTile.tsx'
import { uploadMutationOptions, usePhotoUpload } from './photoUpload.ts'
import { SignaturePad, type SignatureProps } from './SignaturePad.tsx'

/** The police's website for stolen phones. Its URL is set when the client is built. */
const stolenPhoneSiteUrl: string =
  import.meta.env.VITE_STOLEN_PHONE_SITE_URL || 'https://egadget.punjabpolice.gov.pk'

interface Props {
  unit: Device
  check: Verification
  changeCheck: (changes: Partial<Verification>) => void
}

interface SellerProps extends Props {
  seller: Party | null | undefined
  onSellerChange: (seller: Party | null) => void
  /** Set if another branch has bought the phone: the seller's khata is there. */
  branchPurchase: BranchPurchase | null
}

type BranchPurchase = Pick<SavedVerification, 'seller' | 'bought_in'>

export function SellerCard({
  unit,
  check,
  changeCheck,
  seller,
  onSellerChange,
  branchPurchase,
}: SellerProps) {
  const frontUpload = usePhotoUpload(unit.id, 'cnic', (cnic_front_path) => changeCheck({ cnic_front_path }))
  const backUpload = usePhotoUpload(unit.id, 'cnic', (cnic_back_path) => changeCheck({ cnic_back_path }))
  const sellerUpload = usePhotoUpload(unit.id, 'seller', (seller_photo_path) =>
    changeCheck({ seller_photo_path }),
  )
  const thumbprintUpload = usePhotoUpload(unit.id, 'thumb', (thumb_path) => changeCheck({ thumb_path }))
  const phoneUpload = usePhotoUpload(unit.id, 'device', (path) =>
    changeCheck({ device_photos: [path, ...check.device_photos.slice(1)] }),
  )
  // Cheap phones throw the page away when the camera opens, so the next photo waits until this one is on the server.
  const isUploading = useIsMutating(uploadMutationOptions(unit.id)) > 0
  return (
    <Card title="verify.seller" help="stock.verify.seller" icon={<IdCard size={22} />}>
      {branchPurchase ? (
        <SellerFacts {...branchPurchase} />
      ) : (
        <PartyPicker kind="customer" label="verify.seller" value={seller} onChange={onSellerChange} />
      )}
      <fieldset disabled={isUploading}>
        <CnicPhotoReader
          hint="verify.fillsNumber"
          onPhoto={frontUpload.mutate}
          onRead={({ cnic }) => cnic && changeCheck({ cnic_no: cnic })}
        />
      </fieldset>
      <CnicField
        label="verify.cnic"
        value={check.cnic_no ?? branchPurchase?.seller?.cnic ?? seller?.cnic ?? ''}
        onChange={(cnic_no) => changeCheck({ cnic_no })}
      />
      <fieldset disabled={isUploading}>
        <HelpButton term="stock.verify.photos" />
        <div className="grid grid-cols-2 gap-3">
          <PhotoTile label="verify.cnicFront" path={check.cnic_front_path} upload={frontUpload} />
          <PhotoTile label="verify.cnicBack" path={check.cnic_back_path} upload={backUpload} />
          <PhotoTile label="verify.sellerPhoto" path={check.seller_photo_path} upload={sellerUpload} />
          <PhotoTile label="verify.devicePhoto" path={check.device_photos[0]} upload={phoneUpload} />
          <PhotoTile label="verify.thumb" path={check.thumb_path} upload={thumbprintUpload} />
          <div>
            <Text text="verify.thumbHint" size="sm" tone="muted" />
            <HelpButton term="stock.verify.thumb" size="sm" />
          </div>
        </div>
      </fieldset>
    </Card>
  )
}

/** Shows the seller of a phone that another branch has bought. */
export function SellerFacts({ seller, bought_in }: BranchPurchase) {
  const { pick } = useUiLanguage()
  return (
    <KeyValueRow
      k="verify.seller"
      v={
        <DotSeparated>
          {seller && <bdi>{seller.name}</bdi>}
          {seller?.phone && <span className="number">{seller.phone}</span>}
          {bought_in && fillIn(pick('verify.soldItTo'), { shop: bought_in })}
        </DotSeparated>
      }
    />
  )
}

/** Records what e-Gadget, the police's website for stolen phones, says about this phone. */
export const StolenPhoneCard = ({ check, changeCheck }: Props) => (
  <Card title="verify.egadget" help="stock.verify.egadget" icon={<ShieldCheck size={22} />}>
    <ButtonLink
      href={stolenPhoneSiteUrl}
      text="verify.egadgetOpen"
      icon={<ExternalLink size={18} />}
      variant="ghost"
      size="md"
      full
    />
    <SegmentedChoice
      options={[
        { value: 'clear', text: 'verify.clear' },
        { value: 'flagged', text: 'verify.flagged' },
        { value: 'not_checked', text: 'verify.notChecked' },
      ]}
      value={check.egadget_result}
      onChange={(egadget_result) => changeCheck({ egadget_result })}
    />
    <TextField
      dir="ltr"
      label="verify.egadgetRef"
      help="stock.verify.egadgetRef"
      autoComplete="off"
      maxLength={120}
      value={check.egadget_ref ?? ''}
      onChange={(egadget_ref) => changeCheck({ egadget_ref })}
    />
  </Card>
)

const ptaChoices = ptaAnswers.map((value) => ({
  value,
  text: `stock.pta.${value}` as const,
}))

/** Records whether the PTA knows the phone as registered. The answer comes by SMS from the number 8484. */
export const PtaCard = ({ unit, check, changeCheck }: Props) => (
  <Card title="verify.ptaChecked" help="stock.verify.pta" icon={<Signal size={22} />}>
    <ButtonLink
      href={registrationSmsLink(unit.imei1)}
      text={{ en: 'SMS 8484' }}
      icon={<MessageSquare size={18} />}
      variant="ghost"
      size="md"
      full
    />
    <Checkbox
      text="verify.ptaChecked"
      value={check.pta_checked}
      onChange={(pta_checked) => changeCheck({ pta_checked })}
    />
    {check.pta_checked && (
      <SegmentedChoice
        options={ptaChoices}
        value={check.pta_result ?? unit.pta_status}
        onChange={(pta_result) => changeCheck({ pta_result })}
      />
    )}
  </Card>
)

export function DeclarationCard({
  unit,
  check,
  changeCheck,
  uploadSignatureRef,
}: Props & Pick<SignatureProps, 'uploadSignatureRef'>) {
  const declaration = usePrintDeclaration(unit.id)
  return (
    <Card
      title="verify.declaration"
      help="stock.verify.declaration"
      icon={<FileSignature size={22} />}
      right={<InlineButton text="common.print" onClick={declaration.print} />}
    >
      <ErrorNote error={declaration.error} />
      <Checkbox
        text="verify.declaration"
        value={check.declaration_signed}
        onChange={(declaration_signed) => changeCheck({ declaration_signed })}
      />
      <SignaturePad
        unit={unit}
        uploadSignatureRef={uploadSignatureRef}
        path={check.declaration_path}
        onSigned={(declaration_path) => changeCheck({ declaration_path, declaration_signed: true })}
      />
      <TextArea
        label="verify.notes"
        help="stock.verify.notes"
        maxLength={2000}
        value={check.physical_notes ?? ''}
        onChange={(physical_notes) => changeCheck({ physical_notes })}
      />
    </Card>
  )
}
