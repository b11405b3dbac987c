import { toPaisa } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { isImei, takesImei } from '../../../contract/stock/values.ts'
import type { Transaction } from '../../core/database/database.ts'
import { barcode } from '../../core/documents/codes.ts'
import { type Figure, figure } from '../../core/documents/content.ts'
import { html, ltr } from '../../core/documents/html.ts'
import { printPage } from '../../core/documents/page.ts'
import { labelledValues, largeAmount, renderPerson, stamp } from '../../core/documents/page-elements.ts'
import { createPaper, type Paper } from '../../core/documents/paper.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { readDevice } from '../../stock/devices.ts'
import {
  boxItemWords,
  conditionWords,
  faultText,
  gradeText,
  lockWords,
  memoryText,
  modelText,
  ptaText,
  unitStatusWords,
} from '../../stock/unit-words.ts'

/** A printed page with the details of one unit, to give to a customer or to keep with the phone. */
export const unitSheet = defineRoutes((on) => {
  on.get('/devices/sheet-options', { who: shopStaff }, async (_tx, asker) => {
    return {
      fields: allowedFields(asker).filter(
        (field) => asker.tradeLines.mobiles || !mobileOnlyFields.includes(field),
      ),
      default_fields: defaultFields,
    }
  })
  on.get('/devices/:id/sheet', { who: shopStaff }, printUnitDetails)
})

const allFields = [
  'shop',
  'status',
  'price',
  'imei',
  'imei2',
  'serial',
  'memory',
  'colour',
  'barcode',
  'condition',
  'pta',
  'battery',
  'warranty',
  'accessories',
  'seller',
  'cost',
  'notes',
  'date',
] as const
type Field = (typeof allFields)[number]

/** Only for shops that sell mobiles. The "IMEI" of a laptop is its serial number, which has a field of its own. */
const mobileOnlyFields: Field[] = ['imei', 'imei2', 'pta']

/** The fields that a customer may see. */
const defaultFields = allFields.filter((field) => !['status', 'seller', 'cost', 'notes'].includes(field))

const allowedFields = (asker: Asker) =>
  allFields.filter((field) => canManage(asker) || (field !== 'seller' && field !== 'cost'))

async function printUnitDetails(
  tx: Transaction,
  asker: Asker,
  { id, fields, ...query }: RequestTo<'GET /devices/:id/sheet'>,
) {
  const paper = await createPaper(tx, asker, query)
  const unit = await readDevice(tx, asker.shop, id)
  const requestedFields: string[] = fields?.split(',') ?? defaultFields
  const shownFields = allowedFields(asker).filter((field) => requestedFields.includes(field))
  const showsField = (field: Field) => shownFields.includes(field)
  const factsByField = describeFields(paper, unit)

  const pageParts = [
    renderPerson(paper, { name: modelText(unit) }),
    showsField('condition') && unit.lock_type && stamp(paper, lockWords[unit.lock_type]),
    showsField('price') && unit.asking_price !== null && largeAmount(paper, toPaisa(unit.asking_price)),
    labelledValues(
      paper,
      shownFields.flatMap((field) => factsByField[field] ?? []),
    ),
    showsField('barcode') && html`${barcode(unit.barcode)}<p class="no-bars">${ltr(unit.barcode)}</p>`,
  ]
  return printPage(paper, {
    title: { en: 'Device details', ur: 'ڈیوائس کی تفصیل' },
    body: html`${pageParts}`,
    hiddenParts: { shop: !showsField('shop'), date: !showsField('date') },
  })
}

const warrantyGiverWords = {
  shop: { en: 'from the shop', ur: 'دکان کی طرف سے' },
  supplier: { en: 'from the supplier', ur: 'سپلائر کی طرف سے' },
  brand: { en: 'from the company', ur: 'کمپنی کی طرف سے' },
}

/** Returns the printed lines for each field that the user can choose. Lines without a value aren't printed. */
function describeFields(paper: Paper, unit: Device): Partial<Record<Field, Figure[]>> {
  const { localize } = paper
  const joinTexts = (parts: unknown[], separator = ' · ') => parts.filter(Boolean).join(separator)
  const comma = localize({ en: ', ', ur: '، ' })
  const { warranty_months: warrantyMonths, warranty_by: warrantyGiver } = unit
  const gradeSaysUsed = unit.condition === 'used' && (unit.grade === 'a' || unit.grade === 'b')
  const boxItems = unit.accessories.filter(({ came_with }) => came_with)
  return {
    status: [figure('text', 'Status', 'اسٹیٹس', unitStatusWords(unit))],
    // If a phone was locked when it was bought, its IMEI field may contain the shop's own barcode.
    imei: [figure('code', 'IMEI', 'IMEI', takesImei(unit) && isImei(unit.imei1) ? unit.imei1 : null)],
    imei2: [figure('code', 'IMEI 2', 'IMEI 2', unit.imei2)],
    serial: [figure('code', 'Serial no.', 'سیریل نمبر', unit.serial)],
    memory: [
      figure(
        'code',
        'Memory',
        'میموری',
        joinTexts([memoryText(unit), unit.ram_gb && `${unit.ram_gb} GB RAM`]),
      ),
    ],
    colour: [figure('text', 'Colour', 'رنگ', unit.colour_name)],
    condition: [
      figure(
        'text',
        'Condition',
        'حالت',
        joinTexts([
          !gradeSaysUsed && localize(conditionWords[unit.condition]),
          unit.grade && localize(gradeText(unit.grade)),
          unit.patch_details,
        ]),
      ),
      figure(
        'text',
        'Faults',
        'خرابیاں',
        joinTexts(
          unit.faults.map((fault) => localize(faultText(fault))),
          comma,
        ),
      ),
    ],
    pta: [
      figure(
        'text',
        'PTA',
        'پی ٹی اے',
        unit.pta_status === 'unknown' ? null : ptaText(paper, unit.pta_status),
      ),
    ],
    battery: [
      figure('code', 'Battery health', 'بیٹری ہیلتھ', unit.battery_health ? `${unit.battery_health}%` : null),
      figure('count', 'Battery cycles', 'بیٹری سائیکل', unit.battery_cycles),
    ],
    warranty: [
      figure(
        'text',
        'Warranty',
        'وارنٹی',
        joinTexts(
          [
            warrantyMonths &&
              localize({
                en: warrantyMonths === 1 ? '1 month' : `${warrantyMonths} months`,
                ur: `${warrantyMonths} ماہ`,
              }),
            warrantyMonths && warrantyGiver && localize(warrantyGiverWords[warrantyGiver]),
          ],
          comma,
        ),
      ),
    ],
    accessories: [
      figure(
        'text',
        'Comes with',
        'ساتھ میں',
        joinTexts(
          boxItems.map(({ kind, label }) => label || localize(boxItemWords[kind])),
          comma,
        ),
      ),
    ],
    seller: [figure('text', 'Bought from', 'جس سے خریدا', unit.source_party_name, { secret: true })],
    cost: [figure('rupees', 'Cost', 'قیمتِ خرید', unit.cost_price ?? 0, { secret: true })],
    notes: [figure('text', 'Notes', 'نوٹ', unit.notes)],
  }
}
