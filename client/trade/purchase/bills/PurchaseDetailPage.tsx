import { useState } from 'react'
import { Link, useNavigate, useParams, useSearchParams } from 'react-router'
import type { Purchase, PurchaseLine } from '../../../../contract/trade/purchases.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { DeleteDocumentSheet } from '../../../foundation/corrections/index.ts'
import { formatDate, formatDateTime } from '../../../foundation/format/index.ts'
import {
  Badge,
  Button,
  CardList,
  Column,
  Columns,
  KeyValueRow,
  ListRow,
  LoadState,
  MoneyAmount,
  PageHeader,
  WithHelp,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { CoveredAmountNotice } from '../../../parties/payments/CoveredAmountNotice.tsx'
import { paymentSummary } from '../../../parties/payments/paymentSummary.ts'
import { VoidedNotice } from '../../bills/VoidedNotice.tsx'
import { ExchangeActions } from '../../exchange/ExchangeActions.tsx'
import { SellerReturnSheet } from '../../returns/SellerReturnSheet.tsx'
import { ChangeSellerSheet } from './BillSheets.tsx'
import { PaidFixSheet } from './PaidFixSheet.tsx'

export function PurchaseDetailPage() {
  const { data: purchase, error, refetch } = useShopQuery(`/api/v1/purchases/${useParams().id}`)
  return (
    <>
      <PageHeader
        title={purchase ? { en: purchase.no } : 'more.purchases'}
        help="more.purchaseDoc"
        right={purchase?.status === 'voided' && <Badge text="sale.status.void" tone="bad" />}
      />
      {!purchase ? (
        <LoadState error={error} retry={refetch} />
      ) : (
        <Columns split="wide-narrow">
          <Column>
            {purchase.replaced_by && <VoidedNotice replacement={purchase.replaced_by} page="purchases" />}
            <PurchaseFacts purchase={purchase} />
            <CardList>
              {purchase.lines.map((line) => (
                <PurchaseLineRow key={line.id} line={line} />
              ))}
            </CardList>
          </Column>
          <Column isSticky>
            <PurchaseTotals purchase={purchase} />
            {purchase.status === 'posted' && (
              <ReturnToSeller key={`return ${purchase.id}`} purchase={purchase} />
            )}
            {purchase.status === 'posted' && <Corrections key={purchase.id} purchase={purchase} />}
          </Column>
        </Columns>
      )}
    </>
  )
}

interface Props {
  purchase: Purchase
}

const PurchaseFacts = ({ purchase }: Props) => (
  <div className="card px-4 py-2">
    <KeyValueRow
      k="purchase.steps.from"
      help="more.purchaseFrom"
      v={
        <Link
          to={`/parties/${purchase.party_id}`}
          className="inline-block py-2 text-emerald-deep underline underline-offset-4"
        >
          {purchase.party_name}
        </Link>
      }
    />
    <KeyValueRow k="common.date" help="common.date" v={formatDateTime(purchase.purchased_at)} />
    <KeyValueRow k="counter.addedBy" help="more.addedBy" v={purchase.created_by_name} />
    {purchase.payment && <KeyValueRow k="counter.paidHowBuy" v={paymentSummary(purchase.payment)} />}
    {purchase.reference && <KeyValueRow k="purchase.reference" v={purchase.reference} />}
  </div>
)

/** A salesman sees the value of a line only if he has entered the bill himself. */
function PurchaseLineRow({ line }: { line: PurchaseLine }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const count = `× ${line.qty} ${line.unit === 'piece' ? '' : pick(`acc.units.${line.unit}`)}`
  return (
    <ListRow
      wrap
      voided={line.returned_at !== null}
      title={line.device_label ?? line.description}
      sub={line.imei1 ? <span className="number">{line.imei1}</span> : count}
      right={line.net_cost !== undefined && <MoneyAmount value={line.net_cost} tone="ink" />}
      onClick={line.device_id ? () => navigate(`/stock/${line.device_id}`) : undefined}
    />
  )
}

function PurchaseTotals({ purchase }: Props) {
  const { extra_costs = 0, total, paid, returned_total = 0, balance_due, due_date } = purchase
  return (
    <div data-testid="purchase-sums" className="card px-4 py-2 empty:hidden">
      {/* Show freight and similar costs in a line of their own, because the prices of the goods don't include them. */}
      {extra_costs > 0 && (
        <KeyValueRow k="purchase.extraCosts" v={<MoneyAmount value={extra_costs} tone="ink" />} />
      )}
      {total !== undefined && (
        <KeyValueRow
          k="common.total"
          help="more.purchaseTotal"
          v={<MoneyAmount value={total} tone="ink" size="lg" />}
        />
      )}
      {paid !== undefined && (
        <KeyValueRow
          k="inst.paidSoFar"
          help="more.purchasePaid"
          v={<MoneyAmount value={paid} tone="ink" />}
        />
      )}
      {returned_total > 0 && (
        <KeyValueRow
          k="sale.return"
          help="more.purchaseReturned"
          v={<MoneyAmount value={-returned_total} tone="ink" />}
        />
      )}
      {balance_due !== undefined && (
        <KeyValueRow k="common.due" help="more.purchaseDue" v={<MoneyAmount value={-balance_due} />} />
      )}
      <CoveredAmountNotice direction="out" unpaid={balance_due ?? 0} coveredAmount={purchase.held ?? 0} />
      {Boolean(balance_due) && due_date && <KeyValueRow k="purchase.payBy" v={formatDate(due_date)} />}
    </div>
  )
}

/** The button and the sheet to return goods to the seller. With a phone's id in `?return=`, the sheet opens immediately. */
function ReturnToSeller({ purchase }: Props) {
  const [params] = useSearchParams()
  const unreturnedLines = purchase.lines.filter((line) => !line.returned_at)
  const [preselectedIds, setPreselectedIds] = useState(() => {
    const requestedLines = unreturnedLines.filter(
      (line) => line.device_id && line.device_id === params.get('return'),
    )
    // If the phone was already returned, `undefined` keeps the sheet closed. An empty list would open it with all other goods
    // selected.
    return requestedLines.length ? requestedLines.map((line) => line.id) : undefined
  })
  return (
    <>
      {unreturnedLines.length > 0 && (
        <Button full size="md" variant="secondary" text="pret.button" onClick={() => setPreselectedIds([])} />
      )}
      <SellerReturnSheet
        purchase={purchase}
        open={Boolean(preselectedIds)}
        preselectedIds={preselectedIds}
        onClose={() => setPreselectedIds(undefined)}
      />
    </>
  )
}

const sheetNames = ['delete', 'change', 'paid'] as const

/**
 * The corrections of a purchase, each in a sheet. The page of a phone can link to one of these sheets, by its name in the URL.
 */
function Corrections({ purchase }: Props) {
  const navigate = useNavigate()
  const [params] = useSearchParams()
  const [sheet, setSheet] = useState(() => sheetNames.find((name) => params.get(name) === '1'))
  if (!useIsOwnerOrManager()) return null

  const { id, no, exchange_id } = purchase
  const buttonProps = { full: true, size: 'md', variant: 'secondary' } as const
  const sheetProps = { purchase, onClose: () => setSheet(undefined) }
  return (
    <div className="space-y-2">
      {exchange_id ? (
        <ExchangeActions id={exchange_id} no={no} />
      ) : (
        <>
          <WithHelp help="sedit.button">
            <Button
              {...buttonProps}
              text="sedit.purchaseButton"
              onClick={() => navigate(`/purchase/new?replace=${id}`)}
            />
          </WithHelp>
          <Button
            {...buttonProps}
            variant="quietDanger"
            text="common.void"
            onClick={() => setSheet('delete')}
          />
        </>
      )}
      <WithHelp help="purchase.paidFix">
        <Button {...buttonProps} text="purchase.paidFix.button" onClick={() => setSheet('paid')} />
      </WithHelp>
      {!exchange_id && (
        <WithHelp help="purchase.fixParty">
          <Button {...buttonProps} text="purchase.fix.partyButton" onClick={() => setSheet('change')} />
        </WithHelp>
      )}
      {sheet === 'delete' && (
        <DeleteDocumentSheet
          isOnOwnPage
          kind="purchase"
          id={purchase.id}
          no={purchase.no}
          onClose={sheetProps.onClose}
        />
      )}
      {sheet === 'change' && !exchange_id && <ChangeSellerSheet {...sheetProps} />}
      {sheet === 'paid' && <PaidFixSheet {...sheetProps} />}
    </div>
  )
}
