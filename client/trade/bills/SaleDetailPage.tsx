import { Pencil, Trash2, Undo2 } from 'lucide-react'
import { useState } from 'react'
import { Link, useNavigate, useParams, useSearchParams } from 'react-router'
import type { Sale } from '../../../contract/trade/sales.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { DeleteDocumentSheet } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Button,
  Column,
  Columns,
  KeyValueRow,
  LoadStatePage,
  PageHeader,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { paymentSummary } from '../../parties/payments/paymentSummary.ts'
import { ExchangeActions } from '../exchange/ExchangeActions.tsx'
import { FbrBillStrip } from './FbrBillStrip.tsx'
import { PrintBill } from './PrintBill.tsx'
import { SaleLines, SaleTotals } from './SaleLines.tsx'
import { ChangeCustomerSheet, QuickReturnSheet } from './SaleSheets.tsx'
import { SaleStatusBadge } from './SaleStatusBadge.tsx'
import { VoidedNotice } from './VoidedNotice.tsx'

type SheetName = 'customer' | 'return' | 'delete'

export function SaleDetailPage() {
  const { data: sale, error, refetch } = useShopQuery(`/api/v1/sales/${useParams().id}`)
  if (!sale) return <LoadStatePage title="more.sales" error={error} retry={refetch} />
  return <SaleBill key={sale.id} sale={sale} />
}

function SaleBill({ sale }: { sale: Sale }) {
  const navigate = useNavigate()
  const mayCorrect = useIsOwnerOrManager()
  const [params] = useSearchParams()
  const { id, no, status, exchange_id } = sale
  const hasUnreturnedGoods = status !== 'void' && status !== 'returned'
  const mayChangeCustomer = mayCorrect && status !== 'void' && !exchange_id
  const [sheet, setSheet] = useState<SheetName | undefined>(() => {
    if (!mayCorrect || status === 'void') return undefined
    return params.get('delete') === '1'
      ? 'delete'
      : mayChangeCustomer && params.get('change') === '1'
        ? 'customer'
        : undefined
  })
  const closeSheet = () => setSheet(undefined)
  const buttonProps = { type: 'button', variant: 'secondary', size: 'md', full: true } as const
  return (
    <div className="space-y-3">
      <PageHeader title={{ en: no }} help="sale.detail" right={<SaleStatusBadge status={status} />} />
      <FbrBillStrip saleId={id} />
      {sale.replaced_by && <VoidedNotice replacement={sale.replaced_by} page="sales" />}
      <Columns split="wide-narrow">
        <Column>
          <SaleFacts sale={sale} onChange={mayChangeCustomer ? () => setSheet('customer') : undefined} />
          <SaleLines lines={sale.lines} />
          <SaleTotals sale={sale} />
        </Column>
        <Column isSticky>
          <PrintBill id={id} no={no}>
            {hasUnreturnedGoods && sale.party_id && (
              <Button
                {...buttonProps}
                text="sale.return"
                icon={<Undo2 size={20} />}
                onClick={() => setSheet('return')}
              />
            )}
            {hasUnreturnedGoods && mayCorrect && !exchange_id && (
              <>
                <WithHelp help="sedit.button">
                  <Button
                    {...buttonProps}
                    text="sedit.button"
                    icon={<Pencil size={20} className="shrink-0" />}
                    onClick={() => navigate(`/sale/new?replace=${id}`)}
                  />
                </WithHelp>
                <WithHelp help="void">
                  <Button
                    {...buttonProps}
                    variant="quietDanger"
                    text="common.void"
                    icon={<Trash2 size={20} />}
                    onClick={() => setSheet('delete')}
                  />
                </WithHelp>
              </>
            )}
            {hasUnreturnedGoods && mayCorrect && exchange_id && <ExchangeActions id={exchange_id} no={no} />}
          </PrintBill>
        </Column>
      </Columns>
      {sheet === 'customer' && <ChangeCustomerSheet sale={sale} onClose={closeSheet} />}
      {sheet === 'return' && <QuickReturnSheet sale={sale} onClose={closeSheet} />}
      {sheet === 'delete' && (
        <DeleteDocumentSheet isOnOwnPage kind="sale" id={id} no={no} onClose={closeSheet} />
      )}
    </div>
  )
}

function SaleFacts({ sale, onChange }: { sale: Sale; onChange?: (() => void) | undefined }) {
  const { pick } = useUiLanguage()
  const { party_id, payment } = sale
  return (
    <div className="card px-4 py-2">
      <KeyValueRow
        k="sale.steps.customer"
        help="sale.customer"
        v={
          party_id ? (
            <Link
              to={`/parties/${party_id}`}
              className="text-base text-emerald-deep underline underline-offset-4"
            >
              {sale.party_name}
            </Link>
          ) : (
            pick('sale.cashCustomer')
          )
        }
      />
      {onChange && (
        <div className="ms-auto w-fit">
          <WithHelp help="sale.fixCustomer">
            <Button
              type="button"
              size="sm"
              className="min-h-11!"
              variant={party_id ? 'secondary' : 'primary'}
              text={party_id ? 'sale.fix.button' : 'sale.fix.buttonWalkIn'}
              onClick={onChange}
            />
          </WithHelp>
        </div>
      )}
      <KeyValueRow
        k="common.date"
        help="common.date"
        v={<span className="number">{formatDate(sale.date)}</span>}
      />
      {sale.created_by_name && <KeyValueRow k="counter.soldBy" help="sale.soldBy" v={sale.created_by_name} />}
      {payment && <KeyValueRow k="counter.howPaid" help="common.method" v={paymentSummary(payment)} />}
    </div>
  )
}
