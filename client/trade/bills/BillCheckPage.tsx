import { BadgeCheck, Phone } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useParams } from 'react-router'
import type { PublicBill } from '../../../contract/trade/bills.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { formatDate, formatWhole, withCurrency } from '../../foundation/format/index.ts'
import {
  Alert,
  CardList,
  Facts,
  KeyValueRow,
  ListRow,
  LoadingRows,
  SegmentedChoice,
  Text,
  type Tone,
  tints,
} from '../../foundation/kit/index.ts'
import {
  fill,
  keyOf,
  languageNames,
  nameOf,
  switchLanguage,
  uiLanguages,
  useLanguage,
} from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

const stateTones: Record<PublicBill['state'], Tone> = {
  paid: 'ok',
  partial: 'khata',
  unpaid: 'khata',
  void: 'payable',
  returned: 'return',
}

/** Where a bill's QR code leads: for the customer, without a sign-in. Nothing of it is kept on the device. */
export function BillCheckPage() {
  const { token = '' } = useParams()
  const language = useLanguage()
  const [bill, setBill] = useState<PublicBill | 'gone'>()
  useEffect(() => {
    let isShown = true
    setBill(undefined)
    apiRequest('GET', `/api/v1/public/bill/${encodeURIComponent(token)}`, undefined, { auth: false }).then(
      (found) => {
        if (!isShown) return
        speakLikeShop(found.shop.locale)
        setBill(found)
      },
      () => isShown && setBill('gone'),
    )
    return () => {
      isShown = false
    }
  }, [token])
  return (
    <main className="mx-auto max-w-md space-y-4 p-4">
      <SegmentedChoice
        options={uiLanguages.map((value) => ({ value, text: { en: languageNames[value] } }))}
        value={language}
        onChange={switchLanguage}
      />
      {bill === 'gone' ? (
        <Alert text="billcheck.gone" />
      ) : bill ? (
        <CheckedBill bill={bill} />
      ) : (
        <LoadingRows />
      )}
    </main>
  )
}

/** Only for a visitor who never chose a language. */
function speakLikeShop(locale: string) {
  const language = uiLanguages.find((one) => one === locale)
  try {
    if (language && !localStorage.getItem('locale')) switchLanguage(language)
  } catch {
    // Without storage nobody knows whether he chose.
  }
}

const rupees = (amount: number) => withCurrency(formatWhole(amount))
const Written = ({ children, large = false }: { children: ReactNode; large?: boolean }) => (
  <span dir="ltr" className={`number ${large ? 'text-xl font-extrabold' : 'text-sm font-semibold'}`}>
    {children}
  </span>
)

function CheckedBill({ bill }: { bill: PublicBill }) {
  const { pick, cls } = useUiLanguage()
  const { shop, state, discount, tax, returned, due } = bill
  return (
    <>
      <header>
        <h1>
          <Text text={nameOf(shop)} size="xl" align="center" bold />
        </h1>
        {shop.city && <Text text={{ en: shop.city }} align="center" tone="muted" />}
      </header>
      <div className={`flex flex-col items-center gap-1.5 rounded-card p-5 ${tints[stateTones[state]]}`}>
        <BadgeCheck size={36} />
        <Text text="billcheck.genuine" tone="inherit" align="center" bold />
        <Written>{`${bill.no} · ${formatDate(bill.date)}`}</Written>
        <Text text={keyOf('billcheck.state.', state)} size="xl" tone="inherit" align="center" bold />
      </div>
      <CardList>
        {bill.lines.map((line, at) => (
          <ListRow
            key={at}
            whole
            title={line.label}
            sub={
              <Facts>
                <span dir="ltr" className="number">
                  {line.qty} × {rupees(line.unit_price)}
                  {line.imei_last4 && ` · ••••${line.imei_last4}`}
                </span>
                {line.warranty_days ? fill(pick('billcheck.warranty'), { n: line.warranty_days }) : null}
              </Facts>
            }
            right={<Written>{rupees(line.line_total)}</Written>}
          />
        ))}
      </CardList>
      <div data-testid="bill-sums" className="card px-4 py-2">
        <KeyValueRow k="billcheck.subtotal" v={<Written>{rupees(bill.subtotal)}</Written>} />
        {discount > 0 && <KeyValueRow k="billcheck.discount" v={<Written>−{rupees(discount)}</Written>} />}
        {tax > 0 && <KeyValueRow k="billcheck.tax" v={<Written>{rupees(tax)}</Written>} />}
        <KeyValueRow k="billcheck.total" v={<Written large>{rupees(bill.total)}</Written>} />
        {returned > 0 && <KeyValueRow k="billcheck.returned" v={<Written>−{rupees(returned)}</Written>} />}
        <KeyValueRow k="billcheck.paid" v={<Written>{rupees(bill.paid)}</Written>} />
        {due > 0 && <KeyValueRow k="billcheck.due" v={<Written large>{rupees(due)}</Written>} />}
        {bill.fbr_invoice_no && (
          <KeyValueRow k="billcheck.fbr" v={<Written>{bill.fbr_invoice_no}</Written>} />
        )}
      </div>
      {shop.phone && (
        <a
          href={`tel:${shop.phone}`}
          className={`card flex min-h-14 items-center justify-center gap-2 px-4 font-semibold hover:shade ${cls('lg')}`}
        >
          <Phone size={20} />
          {pick('billcheck.call')} <Written>{shop.phone}</Written>
        </a>
      )}
      <Text text="billcheck.footer" size="sm" align="center" tone="muted" />
    </>
  )
}
