import { IdCard } from 'lucide-react'
import type { Device } from '../../../contract/stock/devices.ts'
import type { SavedVerification } from '../../../contract/stock/id-check.ts'
import {
  Button,
  Card,
  CardList,
  Column,
  Columns,
  ErrorNote,
  FieldLabel,
  KeyValueRow,
  ListRow,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { SellerFacts } from './CheckCards.tsx'
import { usePrintDeclaration } from './declaration.ts'
import { PhotoTile } from './PhotoTile.tsx'
import { SavedResult } from './SavedResult.tsx'

interface Props {
  unit: Device
  check: SavedVerification
  /** The event of the unit's history through which this page was opened. */
  eventId: string | null
}

/** The papers of an earlier seller, if the shop has bought the unit a second time. They can't be changed. */
export function PastCheck({ unit, check, eventId }: Props) {
  const { pick } = useUiLanguage()
  const declaration = usePrintDeclaration(unit.id, eventId)
  return (
    <Columns>
      <Column>
        <CardList>
          <ListRow
            wrap
            title={`${unit.brand_name} ${unit.model_name}`}
            sub={<span className="number">{unit.imei1}</span>}
          />
        </CardList>
        <Card title="verify.seller" icon={<IdCard size={22} />}>
          <SellerFacts {...check} />
          <KeyValueRow k="verify.cnic" v={check.cnic_no ?? check.seller?.cnic ?? '—'} />
          {check.egadget_ref && <KeyValueRow k="verify.egadgetRef" v={check.egadget_ref} />}
          {check.pta_result && <KeyValueRow k="verify.pta" v={pick(`stock.pta.${check.pta_result}`)} />}
          {check.physical_notes && <KeyValueRow k="verify.notes" v={check.physical_notes} />}
        </Card>
        <SavedResult savedResult={check} />
      </Column>
      <Column>
        <div>
          <FieldLabel label="verify.photos" />
          <div className="grid grid-cols-2 gap-3">
            {check.cnic_front_path && <PhotoTile label="verify.cnicFront" path={check.cnic_front_path} />}
            {check.cnic_back_path && <PhotoTile label="verify.cnicBack" path={check.cnic_back_path} />}
            {check.seller_photo_path && (
              <PhotoTile label="verify.sellerPhoto" path={check.seller_photo_path} />
            )}
            {check.device_photos.map((path) => (
              <PhotoTile key={path} label="verify.devicePhoto" path={path} />
            ))}
            {check.thumb_path && <PhotoTile label="verify.thumb" path={check.thumb_path} />}
            {check.declaration_path && <PhotoTile label="verify.signed" path={check.declaration_path} />}
          </div>
        </div>
        <Button full variant="secondary" text="verify.printDeclaration" onClick={declaration.print} />
        <ErrorNote error={declaration.error} />
      </Column>
    </Columns>
  )
}
