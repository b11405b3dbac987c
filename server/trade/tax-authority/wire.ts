import { z } from 'zod'
import { toRupees } from '../../../contract/money.ts'
import { findTaxpayerNumber, type ShopSettings } from '../../../contract/settings/settings.ts'
import type { FbrSettings } from '../../../contract/trade/tax-authority.ts'
import { postJson } from '../../core/external-services.ts'
import type { IssuedBill, IssuedLine } from '../paper/bill.ts'

/* The messages of FBR's Digital Invoicing service, from its technical document (version 1.12). */

type Line = Pick<
  IssuedLine,
  'label' | 'qty' | 'discount_paisa' | 'tax_rate' | 'tax_paisa' | 'net_total_paisa'
> & {
  unit: Pick<NonNullable<IssuedLine['unit']>, 'category'> | null
}
type Bill = Pick<IssuedBill, 'day' | 'customer'> & { lines: Line[] }

export const mobilePhoneSaleType = 'Mobile Phones'

const fbrProvinceNames: Record<NonNullable<ShopSettings['province']>, string> = {
  punjab: 'Punjab',
  sindh: 'Sindh',
  kpk: 'Khyber Pakhtunkhwa',
  balochistan: 'Balochistan',
  islamabad: 'Capital Territory',
  gb: 'Gilgit Baltistan',
  ajk: 'Azad Jammu and Kashmir',
}

const extractDigits = (number: string | null | undefined) => number?.replace(/\D/g, '') ?? ''
const formatAddress = (party: { address: string | null; city: string | null } | null) =>
  [party?.address, party?.city].filter(Boolean).join(', ')

export function toFbrInvoice(
  { day, customer, lines }: Bill,
  shopSettings: ShopSettings,
  { env, kinds }: Pick<FbrSettings, 'env' | 'kinds'>,
) {
  const items = lines.map((line) => {
    const { sale_type, hs_code } =
      kinds[!line.unit ? 'item' : line.unit.category === 'phone' ? 'phone' : 'device']
    const isPhone = sale_type === mobilePhoneSaleType
    return {
      hsCode: hs_code,
      productDescription: line.label,
      rate: `${line.tax_rate}%`,
      uoM: 'Numbers, pieces, units',
      quantity: line.qty,
      valueSalesExcludingST: toRupees(line.net_total_paisa - line.tax_paisa),
      salesTaxApplicable: toRupees(line.tax_paisa),
      totalValues: toRupees(line.net_total_paisa),
      discount: toRupees(line.discount_paisa),
      saleType: sale_type,
      fixedNotifiedValueOrRetailPrice: 0,
      salesTaxWithheldAtSource: 0,
      extraTax: 0,
      furtherTax: 0,
      fedPayable: 0,
      sroScheduleNo: isPhone ? 'NINTH SCHEDULE' : '',
      sroItemSerialNo: isPhone ? '1(A)' : '',
    }
  })
  const sellerTaxNumber = extractDigits(findTaxpayerNumber(shopSettings))
  const province = shopSettings.province ? fbrProvinceNames[shopSettings.province] : ''
  return {
    invoiceType: 'Sale Invoice',
    invoiceDate: day,
    // A CNIC, or a tax number (NTN) without its check digit.
    sellerNTNCNIC: sellerTaxNumber.length === 13 ? sellerTaxNumber : sellerTaxNumber.slice(0, 7),
    sellerBusinessName: shopSettings.legal_name || shopSettings.name,
    sellerProvince: province,
    sellerAddress: formatAddress(shopSettings),
    buyerRegistrationType: 'Unregistered',
    ...(customer?.cnic && { buyerNTNCNIC: extractDigits(customer.cnic) }),
    buyerBusinessName: customer?.name ?? 'Walk-in customer',
    buyerProvince: province,
    buyerAddress: formatAddress(customer) || shopSettings.city || formatAddress(shopSettings),
    invoiceRefNo: '',
    ...(env === 'sandbox' && {
      scenarioId: items.some((item) => item.saleType === mobilePhoneSaleType) ? 'SN015' : 'SN002',
    }),
    items,
  }
}

/** `unreachable`: nothing was sent. `unclear`: the bill was sent and may have been filed. */
export type Outcome =
  | { is: 'accepted'; number: string | null }
  | { is: 'refused'; reason: string }
  | { is: 'bad_token' | 'unreachable' | 'unclear' }

/** Sends a bill. Never throws, and never reveals the token in its result. */
export async function submitInvoice(
  url: string,
  token: string,
  invoice: object,
  signal: AbortSignal,
): Promise<Outcome> {
  const reply = await postJson(url, token, invoice, signal)
  if (reply.is !== 'answered') return { is: reply.is }
  try {
    return parseOutcome(reply.status, reply.body.replaceAll(token, '…'))
  } catch {
    return { is: 'unclear' }
  }
}

const TextOrNumber = z.union([z.string(), z.number()]).nullish()
const Verdict = z.object({
  statusCode: z.string(),
  status: TextOrNumber,
  errorCode: TextOrNumber,
  error: TextOrNumber,
  itemSNo: TextOrNumber,
})
const Answer = z.object({
  invoiceNumber: TextOrNumber,
  validationResponse: Verdict.extend({ invoiceStatuses: z.array(Verdict).nullish() }),
})

/** Finds out from the service's answer whether it has accepted the bill. Throws if the body can't be parsed. */
function parseOutcome(status: number, body: string): Outcome {
  if (status === 401) return { is: 'bad_token' }
  if (status >= 400 && status < 500 && status !== 408) return { is: 'refused', reason: `HTTP ${status}` }
  if (status !== 200) return { is: 'unclear' }
  const { invoiceNumber, validationResponse: validation } = Answer.parse(JSON.parse(body))
  const errors = [validation, ...(validation.invoiceStatuses ?? [])].filter(
    ({ statusCode, status }) => statusCode !== '00' || /^invalid$/i.test(String(status)),
  )
  if (!errors.length) return { is: 'accepted', number: invoiceNumber ? String(invoiceNumber) : null }
  const reasons = errors
    .filter(({ errorCode, error }) => errorCode || error)
    .map(({ itemSNo, errorCode, error }) =>
      [itemSNo && `Item ${itemSNo}:`, errorCode, error].filter(Boolean).join(' '),
    )
  return { is: 'refused', reason: (reasons.join('; ') || 'Invalid').replaceAll('\0', '').slice(0, 1000) }
}
