/*
 * Takes an IMEI by typing or scanning and looks up whether the shop has had that phone. The field
 * and the scanner write to the same state, which the query reads on every render. An answer
 * appears only when the number has 15 characters and no request is running. From there the user
 * can open the known unit or start a purchase with the number.
 */
import { useState } from 'react'
import type { ImeiLookup } from '../../../contract/stock/devices.ts'
import { blocksNumberReuse } from '../../../contract/stock/values.ts'
import { cleanImeiInput } from '../../foundation/format/index.ts'
import { Badge, Button, CardList, ImeiField, LoadState, Notice } from '../../foundation/kit/index.ts'
import { useBarcodeScan } from '../../foundation/scan/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { InBranchBadge, isNewImeiOrSerial } from '../form/Identity.tsx'
import { useImeiLookupQuery } from '../reads.ts'
import { DeviceRow } from './DeviceRow.tsx'

interface Props {
  onOpenDevice: (id: string) => void
  onBuy: (imei: string) => void
}

/** Shows whether a phone was in the shop before. */
export function ImeiLookupSheet({ onOpenDevice, onBuy }: Props) {
  const { pick } = useUiLanguage()
  const [imei, setImei] = useState('')
  const { data, error, isFetching, refetch } = useImeiLookupQuery(imei)
  // A scan replaces the whole number. It doesn't pass through the field, so it is cleaned here.
  useBarcodeScan((code) => setImei(cleanImeiInput(code)))
  return (
    <div className="space-y-3">
      <ImeiField
        label="stock.imei"
        placeholder={pick('stock.imeiPlaceholder')}
        autoFocus
        value={imei}
        onChange={setImei}
      />
      <p className="text-end text-xs text-muted">
        <span className="number">{imei.length}/15</span>
      </p>
      {imei.length === 15 &&
        !isFetching &&
        (data && !error ? (
          <LookupResult lookup={data} onOpenDevice={onOpenDevice} onBuy={() => onBuy(imei)} />
        ) : (
          <LoadState error={error} retry={refetch} />
        ))}
    </div>
  )
}

/**
 * `onBuy` takes no argument here, because the sheet has already bound the number to it. The badge
 * for a bad check digit needs an explicit `false`.
 */
function LookupResult({
  lookup,
  onOpenDevice,
  onBuy,
}: Pick<Props, 'onOpenDevice'> & { lookup: ImeiLookup; onBuy: () => void }) {
  const { pick } = useUiLanguage()
  // Decides the rest of the result. A known unit gets the notice and its row, and the purchase
  // button steps back to secondary, or disappears if the unit's status blocks reuse of the number.
  const unit = lookup.found ? lookup.device : null
  return (
    <>
      {lookup.luhn_ok === false && <Badge tone="gold" text="stock.luhnBad" />}
      <InBranchBadge lookup={lookup} />
      {unit ? (
        <>
          <Notice tone="receivable" title="stock.seenBefore" help="stock.seenBefore">
            {fillIn(pick('stock.timesBought'), { n: lookup.times_bought })}
          </Notice>
          <CardList>
            <DeviceRow unit={unit} onClick={() => onOpenDevice(unit.id)} />
          </CardList>
        </>
      ) : (
        isNewImeiOrSerial(lookup) && <Notice tone="ok" title="stock.notSeen" help="stock.notSeen" />
      )}
      {!(unit && blocksNumberReuse(unit.status)) && (
        <Button full variant={unit ? 'secondary' : 'primary'} text="purchase.title" onClick={onBuy} />
      )}
    </>
  )
}
