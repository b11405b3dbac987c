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

const readPublicBill = (token: string) =>
  apiRequest('GET', `/api/v1/public/bill/${token}`, undefined, { auth: false })

/** The public page behind a bill's QR code. */
export const BillCheckPage = () => (
  <PublicLinkPage read={readPublicBill} title="billcheck.title" notFoundText="billcheck.gone">
    {(bill) => <CheckedBill bill={bill} />}
  </PublicLinkPage>
)

const LtrText = ({ children, large = false }: { children: ReactNode; large?: boolean }) => (
  <span dir="ltr" className={`number ${large ? 'text-xl font-extrabold' : 'text-sm font-semibold'}`}>
    {children}
  </span>
)

type Line = PublicBill['lines'][number]

/** Identical phones share one row that lists the last digits of their IMEIs. */
const lotKeyOf = ({ imei_last4, ...line }: Line, index: number) => (imei_last4 ? line : index)

function CheckedBill({ bill }: { bill: PublicBill }) {
  const { pick, cls } = useUiLanguage()
  const { shop, state, discount, tax, returned, due } = bill
  const formatAmount = (amount: number) => formatMoney(toPaisa(amount), bill.currency)
  const hasTaxOnTop = isTaxOnTop(bill)
  const renderAmounts = (amounts: PublicBill['refund']) =>
    amounts.map(({ name, amount }) => (
      <div key={name.en} className="ps-3">
        <KeyValueRow k={name} v={<LtrText>{formatAmount(amount)}</LtrText>} />
      </div>
    ))
  return (
    <>
      <div className={`flex flex-col items-center gap-1.5 rounded-card p-5 ${tints[stateTones[state]]}`}>
        <BadgeCheck size={36} />
        <Text text="billcheck.genuine" tone="inherit" align="center" bold />
        <LtrText>{`${bill.no} · ${formatDate(bill.date)}`}</LtrText>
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
        {groupIntoLots(bill.lines, lotKeyOf).map((lot, index) => {
          const [line] = lot as [Line]
          const qty = sumOf(lot, (lotLine) => lotLine.qty)
          return (
            <ListRow
              key={index}
              wrap
              voided={line.returned}
              title={line.label}
              sub={
                <>
                  <span dir="ltr" className="number">
                    {qty} × {formatAmount(line.unit_price)}
                    {line.imei_last4 && ` · ••••${lot.map((lotLine) => lotLine.imei_last4).join(', ')}`}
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
              right={<LtrText>{formatAmount(sumOf(lot, (lotLine) => lotLine.line_total))}</LtrText>}
            />
          )
        })}
      </CardList>
      <div data-testid="bill-sums" className="card px-4 py-2">
        <KeyValueRow k="billcheck.subtotal" v={<LtrText>{formatAmount(bill.subtotal)}</LtrText>} />
        {discount > 0 && (
          <KeyValueRow k="billcheck.discount" v={<LtrText>−{formatAmount(discount)}</LtrText>} />
        )}
        {tax > 0 && hasTaxOnTop && (
          <KeyValueRow k="billcheck.tax" v={<LtrText>{formatAmount(tax)}</LtrText>} />
        )}
        <KeyValueRow k="billcheck.total" v={<LtrText large>{formatAmount(bill.total)}</LtrText>} />
        {tax > 0 && !hasTaxOnTop && (
          <KeyValueRow k="saleTax.incl" v={<LtrText>{formatAmount(tax)}</LtrText>} />
        )}
        {/* The money of a cancelled bill was given back, so show no payments. */}
        {state !== 'void' && (
          <>
            {returned > 0 && (
              <KeyValueRow k="billcheck.returned" v={<LtrText>−{formatAmount(returned)}</LtrText>} />
            )}
            {renderAmounts(bill.refund)}
            <KeyValueRow k="billcheck.paid" v={<LtrText>{formatAmount(bill.paid)}</LtrText>} />
            {renderAmounts(bill.paid_in)}
            {bill.held > 0 && (
              <KeyValueRow k="billcheck.held" v={<LtrText>{formatAmount(bill.held)}</LtrText>} />
            )}
            {due > 0 && <KeyValueRow k="billcheck.due" v={<LtrText large>{formatAmount(due)}</LtrText>} />}
            {bill.due_date && (
              <KeyValueRow k="billcheck.promisedBy" v={<LtrText>{formatDate(bill.due_date)}</LtrText>} />
            )}
          </>
        )}
        {bill.fbr_invoice_no && (
          <KeyValueRow k="billcheck.fbr" v={<LtrText>{bill.fbr_invoice_no}</LtrText>} />
        )}
      </div>
      {bill.installments.length > 0 && (
        <Section title="billcheck.installments">
          <CardList>
            {bill.installments.map(({ due_date, amount, paid, left }) => (
              <ListRow
                key={due_date}
                title={<LtrText>{formatDate(due_date)}</LtrText>}
                sub={
                  (paid > 0 || bill.held > 0) && (
                    <Facts>
                      {paid > 0 && (
                        <>
                          {pick('billcheck.paid')} <LtrText>{formatAmount(paid)}</LtrText>
                        </>
                      )}
                      {bill.held > 0 && (
                        <>
                          {pick('billcheck.due')} <LtrText>{formatAmount(left)}</LtrText>
                        </>
                      )}
                    </Facts>
                  )
                }
                right={<LtrText>{formatAmount(amount)}</LtrText>}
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
          {pick('billcheck.call')} <LtrText>{shop.phone}</LtrText>
        </a>
      )}
      {state !== 'void' && <Text text="billcheck.footer" size="sm" align="center" tone="muted" />}
    </>
  )
}
