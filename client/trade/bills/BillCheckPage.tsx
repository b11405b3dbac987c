import { BadgeCheck, Phone } from 'lucide-react'
import type { ReactNode } from 'react'
import { sumOf, toPaisa } from '../../../contract/money.ts'
import { formatMoney } from '../../../contract/money-text.ts'
import type { PublicBill } from '../../../contract/trade/bills.ts'
import { groupIntoLots } from '../../../contract/trade/lots.ts'
import { isTaxOnTop } from '../../../contract/trade/sale-totals.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  CardList,
  Facts,
  KeyValueRow,
  ListRow,
  Section,
  Text,
  type Tone,
  tints,
} from '../../foundation/kit/index.ts'
import { PublicLinkPage } from '../../foundation/PublicLinkPage.tsx'
import { buildTextKey, fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

const stateTones: Record<PublicBill['state'], Tone> = {
  paid: 'ok',
  partial: 'khata',
  unpaid: 'khata',
  void: 'payable',
  returned: 'return',
}

const read = (token: string) => apiRequest('GET', `/api/v1/public/bill/${token}`, undefined, { auth: false })

/** The public page behind a bill's QR code. */
export const BillCheckPage = () => (
  <PublicLinkPage read={read} title="billcheck.title" notFoundText="billcheck.gone">
    {(bill) => <CheckedBill bill={bill} />}
  </PublicLinkPage>
)

const Written = ({ children, large = false }: { children: ReactNode; large?: boolean }) => (
  <span dir="ltr" className={`number ${large ? 'text-xl font-extrabold' : 'text-sm font-semibold'}`}>
    {children}
  </span>
)

type Line = PublicBill['lines'][number]

/** Identical phones share one row that lists the last digits of their IMEIs. */
const likeness = ({ imei_last4, ...line }: Line, at: number) => (imei_last4 ? line : at)

function CheckedBill({ bill }: { bill: PublicBill }) {
  const { pick, cls } = useUiLanguage()
  const { shop, state, discount, tax, returned, due } = bill
  const rupees = (amount: number) => formatMoney(toPaisa(amount), bill.currency)
  const isOnTop = isTaxOnTop(bill)
  const listParts = (parts: PublicBill['refund']) =>
    parts.map(({ name, amount }) => (
      <div key={name.en} className="ps-3">
        <KeyValueRow k={name} v={<Written>{rupees(amount)}</Written>} />
      </div>
    ))
  return (
    <>
      <div className={`flex flex-col items-center gap-1.5 rounded-card p-5 ${tints[stateTones[state]]}`}>
        <BadgeCheck size={36} />
        <Text text="billcheck.genuine" tone="inherit" align="center" bold />
        <Written>{`${bill.no} · ${formatDate(bill.date)}`}</Written>
        {bill.corrects.length > 0 && (
          <Text
            text={withValues('billcheck.corrects', { no: bill.corrects.join(', ') })}
            size="sm"
            tone="inherit"
            align="center"
          />
        )}
        <Text
          className="mt-3"
          text={buildTextKey('billcheck.state.', state)}
          size="xl"
          tone="inherit"
          align="center"
          bold
        />
      </div>
      <CardList>
        {groupIntoLots(bill.lines, likeness).map((lot, at) => {
          const [line] = lot as [Line]
          const qty = sumOf(lot, (one) => one.qty)
          return (
            <ListRow
              key={at}
              wrap
              voided={line.returned}
              title={line.label}
              sub={
                <>
                  <span dir="ltr" className="number">
                    {qty} × {rupees(line.unit_price)}
                    {line.imei_last4 && ` · ••••${lot.map((one) => one.imei_last4).join(', ')}`}
                  </span>
                  {line.warranty_until && (
                    <span dir="auto" className="block">
                      {fillIn(pick('billcheck.warranty'), { n: line.warranty_days! })}
                      {' · '}
                      {fillIn(pick('billcheck.until'), { day: formatDate(line.warranty_until) })}
                    </span>
                  )}
                  {line.returned && <b className="block">{pick('billcheck.state.returned')}</b>}
                  {line.warranty_terms && <bdi className="block">{line.warranty_terms}</bdi>}
                </>
              }
              right={<Written>{rupees(sumOf(lot, (one) => one.line_total))}</Written>}
            />
          )
        })}
      </CardList>
      <div data-testid="bill-sums" className="card px-4 py-2">
        <KeyValueRow k="billcheck.subtotal" v={<Written>{rupees(bill.subtotal)}</Written>} />
        {discount > 0 && <KeyValueRow k="billcheck.discount" v={<Written>−{rupees(discount)}</Written>} />}
        {tax > 0 && isOnTop && <KeyValueRow k="billcheck.tax" v={<Written>{rupees(tax)}</Written>} />}
        <KeyValueRow k="billcheck.total" v={<Written large>{rupees(bill.total)}</Written>} />
        {tax > 0 && !isOnTop && <KeyValueRow k="saleTax.incl" v={<Written>{rupees(tax)}</Written>} />}
        {/* The money of a cancelled bill was given back, so show no payments. */}
        {state !== 'void' && (
          <>
            {returned > 0 && (
              <KeyValueRow k="billcheck.returned" v={<Written>−{rupees(returned)}</Written>} />
            )}
            {listParts(bill.refund)}
            <KeyValueRow k="billcheck.paid" v={<Written>{rupees(bill.paid)}</Written>} />
            {listParts(bill.paid_in)}
            {bill.held > 0 && <KeyValueRow k="billcheck.held" v={<Written>{rupees(bill.held)}</Written>} />}
            {due > 0 && <KeyValueRow k="billcheck.due" v={<Written large>{rupees(due)}</Written>} />}
            {bill.due_date && (
              <KeyValueRow k="billcheck.promisedBy" v={<Written>{formatDate(bill.due_date)}</Written>} />
            )}
          </>
        )}
        {bill.fbr_invoice_no && (
          <KeyValueRow k="billcheck.fbr" v={<Written>{bill.fbr_invoice_no}</Written>} />
        )}
      </div>
      {bill.installments.length > 0 && (
        <Section title="billcheck.installments">
          <CardList>
            {bill.installments.map(({ due_date, amount, paid, left }) => (
              <ListRow
                key={due_date}
                title={<Written>{formatDate(due_date)}</Written>}
                sub={
                  (paid > 0 || bill.held > 0) && (
                    <Facts>
                      {paid > 0 && (
                        <>
                          {pick('billcheck.paid')} <Written>{rupees(paid)}</Written>
                        </>
                      )}
                      {bill.held > 0 && (
                        <>
                          {pick('billcheck.due')} <Written>{rupees(left)}</Written>
                        </>
                      )}
                    </Facts>
                  )
                }
                right={<Written>{rupees(amount)}</Written>}
              />
            ))}
          </CardList>
        </Section>
      )}
      {shop.phone && (
        <a
          href={`tel:${shop.phone}`}
          className={`card flex min-h-14 items-center justify-center gap-2 px-4 font-semibold hover:shade ${cls('lg')}`}
        >
          <Phone size={20} />
          {pick('billcheck.call')} <Written>{shop.phone}</Written>
        </a>
      )}
      {state !== 'void' && <Text text="billcheck.footer" size="sm" align="center" tone="muted" />}
    </>
  )
}
