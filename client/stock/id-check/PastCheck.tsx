import { Printer } from 'lucide-react'
import type { SavedVerification } from '../../../contract/stock/id-check.ts'
import { useStoredPicture } from '../../foundation/connection/storedPicture.ts'
import { Button, Card, Column, Columns, ErrorNote, KeyValueRow } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { SellerFacts } from './CheckCards.tsx'
import { usePrintDeclaration } from './declaration.ts'
import { SavedResult } from './SavedResult.tsx'

interface Props {
  unitId: string
  check: SavedVerification
  /** The number of the event in the phone's history from which the user has opened this page. */
  historyEventSeq: string | null
}

/** The papers of an earlier seller, if the shop has bought the phone again. They can't be changed. */
export function PastCheck({ unitId, check, historyEventSeq }: Props) {
  const declaration = usePrintDeclaration(unitId, historyEventSeq)
  return (
    <Columns>
      <Column>
        <Card title="verify.seller">
          <SellerFacts {...check} />
          <KeyValueRow k="verify.cnic" v={check.cnic_no ?? check.seller?.cnic ?? '—'} />
        </Card>
        <SavedResult savedResult={check} />
        <Button
          full
          variant="secondary"
          icon={<Printer size={20} />}
          text="verify.printDeclaration"
          onClick={declaration.print}
        />
        <ErrorNote error={declaration.error} />
      </Column>
      <Column>
        <Photo label="verify.cnicFront" path={check.cnic_front_path} />
        <Photo label="verify.cnicBack" path={check.cnic_back_path} />
        <Photo label="verify.sellerPhoto" path={check.seller_photo_path} />
        <Photo label="verify.devicePhoto" path={check.device_photos[0] ?? null} />
        <Photo label="verify.thumb" path={check.thumb_path} />
      </Column>
    </Columns>
  )
}

function Photo({ label, path }: { label: TextKey; path: string | null }) {
  const { pick } = useUiLanguage()
  const pictureUrl = useStoredPicture(path)
  return pictureUrl && <img src={pictureUrl} alt={pick(label)} className="w-full rounded-card bg-white" />
}
