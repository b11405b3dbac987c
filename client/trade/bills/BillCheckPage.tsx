import { BadgeCheck, Phone } from 'lucide-react'
import type { ReactNode } from 'react'
import { toPaisa } from '../../../contract/money.ts'
import { formatMoney } from '../../../contract/money-text.ts'
import type { PublicBill } from '../../../contract/trade/bills.ts'
import { isTaxOnTop } from '../../../contract/trade/sale-totals.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { CardList, KeyValueRow, ListRow, Text, type Tone, tints } from '../../foundation/kit/index.ts'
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
  <PublicLinkPage loadAnswer={readPublicBill} title="billcheck.title" notFoundText="billcheck.gone">
    {(bill) => <CheckedBill bill={bill} />}
  </PublicLinkPage>
)

const LtrText = ({ children, large = false }: { children: ReactNode; large?: boolean }) => (
  <span dir="ltr" className={`number ${large ? 'text-xl font-extrabold' : 'text-sm font-semibold'}`}>
    {children}
  </span>
)

function CheckedBill({ bill }: { bill: PublicBill }) {
  const { pick, cls } = useUiLanguage()
  const { shop, state, discount, tax, returned, due } = bill
  const formatAmount = (amount: number) => formatMoney(toPaisa(amount), bill.currency)
  const hasTaxOnTop = isTaxOnTop(bill)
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
        {bill.lines.map((line, index) => (
          <ListRow
            key={index}
            wrap
            title={line.label}
            sub={
              <>
                <span dir="ltr" className="number">
                  {line.qty} × {formatAmount(line.unit_price)}
                  {line.imei_last4 && ` · ••••${line.imei_last4}`}
                </span>
                {line.warranty_days && (
                  <span dir="auto" className="block">
                    {fillIn(pick('billcheck.warranty'), { n: line.warranty_days })}
                  </span>
                )}
              </>
            }
            right={<LtrText>{formatAmount(line.line_total)}</LtrText>}
          />
        ))}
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
        {/* The money of a voided bill was given back, so show no payments. */}
        {state !== 'void' && (
          <>
            {returned > 0 && (
              <KeyValueRow k="billcheck.returned" v={<LtrText>−{formatAmount(returned)}</LtrText>} />
            )}
            <KeyValueRow k="billcheck.paid" v={<LtrText>{formatAmount(bill.paid)}</LtrText>} />
            {bill.held > 0 && (
              <KeyValueRow k="billcheck.held" v={<LtrText>{formatAmount(bill.held)}</LtrText>} />
            )}
            {due > 0 && <KeyValueRow k="billcheck.due" v={<LtrText large>{formatAmount(due)}</LtrText>} />}
          </>
        )}
        {bill.fbr_invoice_no && (
          <KeyValueRow k="billcheck.fbr" v={<LtrText>{bill.fbr_invoice_no}</LtrText>} />
        )}
      </div>
      {shop.phone && (
        <a
          href={`tel:${shop.phone}`}
          className={`card flex min-h-14 items-center justify-center gap-2 px-4 font-semibold hover:shade ${cls('lg')}`}
        >
          <Phone size={20} />
          {pick('billcheck.call')} <LtrText>{shop.phone}</LtrText>
        </a>
      )}
      <Text text="billcheck.footer" size="sm" align="center" tone="muted" />
    </>
  )
}
