import { useState } from 'react'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import type { PurchaseReturnRequest } from '../../../contract/trade/returns.ts'
import { dealerKinds } from '../../../contract/trade/values.ts'
import { useIsMounted } from '../../foundation/connection/entries.ts'
import { findDefaultAccount, useCashAccountsQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { useUncachedQuery } from '../../foundation/corrections/index.ts'
import { formatMoney, formatWhole } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomBar,
  BottomSheet,
  Button,
  CardList,
  ChoiceChips,
  Form,
  KeyValueRow,
  LoadState,
  MoneyAmount,
  Notice,
  Text,
  TextField,
  toggleValue,
} from '../../foundation/kit/index.ts'
import { nonPhoneText } from '../../foundation/text/otherGoods.ts'
import { currentTranslator, fillIn, nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { ScrollableLines } from '../ScrollableLines.tsx'
import { type SellerReturnMoney, sellerReturnMoney } from './money.ts'
import { ConfirmReturnPreview, SelectableLine } from './pieces.tsx'
import { addToSelection, MissedScanNote, SelectAllLines, useLineScans } from './scannedLines.tsx'

interface Props {
  purchase: Purchase
  open: boolean
  onClose: () => void
  /** The lines selected at first. Default: all that weren't returned yet. */
  lineIds?: string[]
}

/** Returns bought goods to their seller. Loads the bill again, because the seller may have been paid since. */
export function SellerReturnSheet({ open, purchase, ...props }: Props) {
  const now = useUncachedQuery({ url: open ? `/api/v1/purchases/${purchase.id}` : null })
  return (
    <BottomSheet open={open} onClose={props.onClose} title="pret.title">
      {now.data ? (
        <SellerReturn purchase={now.data} {...props} />
      ) : (
        <LoadState error={now.error} retry={now.again} />
      )}
    </BottomSheet>
  )
}

const reasonCodes = { faulty: 'fault', notWanted: 'not_selling', other: 'other' } as const
type Why = keyof typeof reasonCodes

function SellerReturn({ purchase, lineIds, onClose }: Omit<Props, 'open'>) {
  const { pick } = useUiLanguage()
  const mayAgreeCut = useIsOwnerOrManager()
  const accounts = useCashAccountsQuery()
  // Show the preselected phone first, even on a long bill.
  const place = ({ id }: { id: string }) => (lineIds?.includes(id) ? 0 : 1)
  const openLines = purchase.lines
    .filter((line) => !line.returned_at)
    .sort((one, other) => place(one) - place(other))
  const [picked, setPicked] = useState<string[] | null>(lineIds?.length ? lineIds : null)
  const ticked = picked ?? openLines.map((line) => line.id)
  const [why, setWhy] = useState<Why>('faulty')
  const [note, setNote] = useState('')
  const [cut, setCut] = useState('')
  const [received, setReceived] = useState<string | null>(null)
  const [tapped, setTapped] = useState<string>()
  const [checking, setChecking] = useState<PurchaseReturnRequest>()
  const isMounted = useIsMounted()
  const write = useShopMutation('POST', () => '/api/v1/returns/purchase')
  const preview = useUncachedQuery({
    method: 'POST',
    url: checking ? '/api/v1/returns/purchase/preview' : null,
    body: checking,
  })

  // The typed amount was meant for other goods, so clear it.
  function choose(change: (last: string[] | null) => string[]) {
    setPicked(change)
    setReceived(null)
  }
  const { missed, isLooking } = useLineScans(openLines, (id) => choose((last) => addToSelection(last, id)), {
    isLocked: Boolean(checking),
  })

  if (checking) {
    const reason = [currentTranslator()(`pret.why.${why}`), note.trim()].filter(Boolean).join(' — ')
    const save = (preview_token?: string) =>
      write
        .mutateAsync({ ...checking, reason, reason_code: reasonCodes[why], preview_token })
        .then(() => isMounted.current && onClose())
    return (
      <ConfirmReturnPreview
        onlyWhenPossible
        preview={preview}
        write={write}
        save={save}
        onBack={() => setChecking(undefined)}
      />
    )
  }

  const chosen = openLines.filter((line) => ticked.includes(line.id))
  // A salesman may not see the prices of other users' purchases. The whole value then goes on the seller's khata.
  const knowsPrices = openLines.every((line) => line.net_cost !== undefined)
  const money = sellerReturnMoney({
    lines: chosen.map((line) => line.net_cost ?? 0),
    due: purchase.balance_due,
    cut,
    received,
  })
  // Only an owner or manager may leave the money on the khata of a seller who isn't a dealer.
  const mayOwe = mayAgreeCut || dealerKinds.includes(purchase.kind)
  const account = tapped ?? findDefaultAccount(accounts.data)?.id
  const ofUnits = openLines.some((line) => line.device_id)
  function check() {
    write.reset()
    setChecking({
      purchase_id: purchase.id,
      line_ids: chosen.map((line) => line.id),
      refund_amount: money.refund,
      cut_amount: money.cut,
      ...(money.refund > 0 && { cash_account_id: account }),
    })
  }
  return (
    <Form onSubmit={check} focus={false}>
      <Text text={ofUnits ? 'pret.goesBack' : nonPhoneText('pret.goesBack')} size="sm" tone="muted" />
      <div data-part="lines" className="space-y-2">
        <SelectAllLines lines={openLines} ticked={ticked} onChange={(all) => choose(() => all)} />
        <MissedScanNote missed={missed} />
        <ScrollableLines>
          <CardList>
            {openLines.map((line) => (
              <SelectableLine
                key={line.id}
                title={line.device_label ?? line.description}
                sub={<span className="number">{line.imei1 ?? `× ${line.pieces}`}</span>}
                right={knowsPrices && <MoneyAmount value={line.net_cost} tone="ink" />}
                ticked={ticked.includes(line.id)}
                onToggle={() => choose(() => toggleValue(ticked, line.id))}
              />
            ))}
          </CardList>
        </ScrollableLines>
      </div>
      <ChoiceChips<Why>
        label="pret.why.title"
        options={(Object.keys(reasonCodes) as Why[]).map((value) => ({ value, text: `pret.why.${value}` }))}
        value={why}
        onChange={setWhy}
      />
      <TextField label="pret.note" maxLength={200} value={note} onChange={setNote} />
      {knowsPrices ? (
        <>
          {mayAgreeCut && (
            <AmountField
              compact
              label="pret.cut"
              help="pret.cut"
              value={cut}
              maxValue={money.value}
              onChange={(typed) => {
                setCut(typed)
                setReceived(null)
              }}
            />
          )}
          <Summary money={money} />
        </>
      ) : (
        <Notice tone="plain">{pick(mayOwe ? 'pret.allToKhata' : 'pret.unpaid')}</Notice>
      )}
      {money.back > 0 && (
        <AmountField
          label="pret.gotNow"
          help="pret.gotNow"
          value={received ?? String(money.back)}
          maxValue={money.back}
          onChange={setReceived}
        />
      )}
      {money.refund > 0 && accounts.error && !accounts.data && (
        <LoadState error={accounts.error} retry={accounts.refetch} />
      )}
      {money.refund > 0 && accounts.data && accounts.data.length > 1 && (
        <ChoiceChips
          help="common.account"
          options={accounts.data.map((one) => ({ value: one.id, text: nameOf(one) }))}
          value={account}
          onChange={setTapped}
        />
      )}
      {money.later > 0 && (
        <Notice tone="receivable">
          {mayOwe ? fillIn(pick('pret.restToKhata'), { n: formatWhole(money.later) }) : pick('pret.unpaid')}
        </Notice>
      )}
      {knowsPrices && chosen.length > 0 && money.later === 0 && money.stillOwed === 0 && (
        <Notice tone="ok">{pick('pret.settled')}</Notice>
      )}
      <BottomBar>
        <Button
          type="submit"
          full
          text="pret.confirm"
          missing={chosen.length ? undefined : 'lines'}
          loading={isLooking}
        />
      </BottomBar>
    </Form>
  )
}

const muted = (amount: number, sign = '') => (
  <span className="number text-muted">{sign + formatMoney(amount)}</span>
)

const Summary = ({ money }: { money: SellerReturnMoney }) => (
  <div data-testid="seller-return-sums" className="card px-4 py-2">
    <KeyValueRow k="pret.value" v={formatMoney(money.value)} />
    {money.cut > 0 && <KeyValueRow k="pret.cutLine" v={muted(money.cut, '− ')} />}
    <KeyValueRow k="pret.owedBefore" help="pret.owed" v={muted(money.due)} />
    {money.cancelled > 0 && <KeyValueRow k="pret.cancelled" v={formatMoney(money.cancelled)} />}
    {money.stillOwed > 0 && (
      <KeyValueRow k="pret.stillOwedOnBill" v={<MoneyAmount value={-money.stillOwed} />} />
    )}
    <KeyValueRow k="pret.back" v={<MoneyAmount value={money.back} size="lg" />} />
  </div>
)
