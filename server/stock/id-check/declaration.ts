import { shopDay } from '../../../contract/days.ts'
import { isImei } from '../../../contract/stock/values.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { figure } from '../../core/documents/content.ts'
import { html } from '../../core/documents/html.ts'
import { printPage } from '../../core/documents/page.ts'
import { heading, labelledValues, paragraph, signatures, stamp } from '../../core/documents/page-elements.ts'
import { type BilingualText, bilingualName, createPaper } from '../../core/documents/paper.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { listShopIds } from '../../users/businesses.ts'
import { readUnit } from '../units.ts'
import { findHomeRoundOfUnit, readCheckAndSeller } from './checks.ts'

/** Prints the declaration on which a seller signs that the phone is his own. The shop shows it to the police. */
export const declarations = defineRoutes((on) => {
  on.get('/devices/:id/verification/declaration', { who: shopStaff }, printDeclaration)
})

async function printDeclaration(
  tx: Transaction,
  asker: Asker,
  { id, at: eventSeq, lang }: RequestTo<'GET /devices/:id/verification/declaration'>,
) {
  const unit = await readUnit(tx, asker.shop, id)
  const homeRound = await findHomeRoundOfUnit(tx, unit, eventSeq)
  // The paper names the shop that bought the phone, even if another branch prints it.
  const paper = await createPaper(tx, { ...asker, shop: homeRound.shop_id }, { lang, format: 'a4' })
  const { check, purchase, seller } = await readCheckAndSeller(tx, homeRound)
  const colour = await tx.find<{ name: string }>(sql`select name from colour where id = ${unit.colour_id}`)
  const hasImei = isImei(unit.imei1)
  const hasEgadgetResult = check && check.egadget_result !== 'not_checked'

  const sections = [
    check?.result === 'flagged' && stamp(paper, { en: 'REPORTED AS STOLEN', ur: 'چوری شدہ رپورٹ ہے' }),
    heading(paper, { en: 'Seller', ur: 'بیچنے والا' }),
    labelledValues(paper, [
      figure('text', 'Name', 'نام', seller ? bilingualName(seller.name, seller.name_ur) : blankLine),
      figure('code', 'CNIC', 'شناختی کارڈ', check?.cnic_no ?? seller?.cnic ?? blankLine),
      figure('code', 'Mobile number', 'موبائل نمبر', seller?.phone ?? blankLine),
      figure('text', 'Address', 'پتہ', seller?.address ?? blankLine),
    ]),
    heading(paper, { en: 'Device', ur: 'ڈیوائس' }),
    labelledValues(paper, [
      figure('text', 'Model', 'ماڈل', unit.label),
      figure('text', 'Colour', 'رنگ', colour?.name),
      hasImei && figure('code', 'IMEI', 'IMEI', unit.imei1),
      figure('code', 'IMEI 2', 'IMEI 2', unit.imei2),
      figure('code', 'Serial number', 'سیریل نمبر', unit.serial),
      !hasImei && !unit.serial && figure('code', 'Shop’s label', 'دکان کا لیبل', unit.barcode),
      figure('day', 'Sold to the shop on', 'دکان کو بیچنے کی تاریخ', shopDay(purchase.at)),
      !!hasEgadgetResult &&
        figure(
          'text',
          'eGadget check',
          'ای گیجٹ چیک',
          egadgetResultWords[check.result === 'flagged' ? 'flagged' : 'clear'],
        ),
      figure('code', 'eGadget reference', 'ای گیجٹ ریفرنس', check?.egadget_ref),
      figure('text', 'Condition', 'حالت', check?.physical_notes),
    ]),
    heading(paper, { en: 'I declare', ur: 'میں اقرار کرتا / کرتی ہوں' }),
    sellerStatements.map((statement) => paragraph(paper, statement)),
    signatures(paper, [
      {
        name: { en: 'Seller’s signature', ur: 'بیچنے والے کے دستخط' },
        picture: check?.declaration_path ?? null,
      },
      {
        name: { en: 'Seller’s thumb', ur: 'بیچنے والے کا انگوٹھا' },
        picture: check?.thumb_path ?? null,
        thumbprint: true,
      },
      { name: { en: 'For the shop', ur: 'دکاندار کے دستخط' } },
    ]),
  ]
  return printPage(paper, {
    title: { en: 'Seller’s declaration', ur: 'بیچنے والے کا اقرار نامہ' },
    subtitle: purchase.no ?? undefined,
    body: html`${sections}`,
    branches: await listShopIds(tx, asker),
  })
}

/** Unknown details are left as a line, to be filled in with a pen. */
const blankLine = '_'.repeat(28)

const egadgetResultWords = {
  clear: { en: 'Not reported', ur: 'کوئی رپورٹ نہیں' },
  flagged: { en: 'Reported as stolen', ur: 'چوری شدہ رپورٹ ہے' },
}

const sellerStatements: BilingualText[] = [
  {
    en: '1. The device named above is my own property, and I sell it to this shop of my own free will.',
    ur: '1۔ اوپر درج ڈیوائس میری اپنی ملکیت ہے، اور میں اسے اپنی مرضی سے اس دکان کو بیچ رہا / رہی ہوں۔',
  },
  {
    en: '2. It is not stolen, snatched or found, and has not been used in any crime. Nobody else has a claim on it.',
    ur: '2۔ یہ چوری کی، چھینی ہوئی یا کہیں سے ملی ہوئی نہیں، اور کسی جرم میں استعمال نہیں ہوئی۔ اس پر کسی اور کا کوئی حق نہیں۔',
  },
  {
    en: '3. My name and CNIC are true as written. If any of this proves false, I alone am responsible and will return the price. The shop may hand this paper and my details to the police.',
    ur: '3۔ میرا نام اور شناختی کارڈ درست لکھے گئے ہیں۔ ان میں سے کوئی بات غلط نکلی تو ساری ذمہ داری میری ہوگی اور قیمت واپس کرنا مجھ پر لازم ہوگا۔ دکان یہ کاغذ اور میری تفصیلات پولیس کو دے سکتی ہے۔',
  },
]
