import type { z } from 'zod'
import { Refusal } from './refusal.ts'

type Issue = z.core.$ZodIssue

/** Creates the refusal for an invalid request. It names the first invalid field. */
export function validationRefusal(error: z.ZodError): Refusal {
  const issue = error.issues[0] as Issue
  const field = String(issue.path.findLast((step) => typeof step === 'string') ?? '')
  const [name, nameUr] = fieldNames[field] ?? [field.replaceAll('_', ' '), field.replaceAll('_', ' ')]
  const [problem, problemUr] = describeProblem(issue)
  const label = name && `${name[0]?.toUpperCase()}${name.slice(1)}: `
  return new Refusal(
    'validation',
    { problem: `${label}${problem}`, problem_ur: `${nameUr && `${nameUr}: `}${problemUr}` },
    { field: issue.path.join('.') },
  )
}

/** The names of fields on the screens, in English and Urdu. If a field is missing here, its technical name is shown. */
const fieldNames: Record<string, [string, string]> = {
  account_no: ['Account number', 'اکاؤنٹ نمبر'],
  address: ['Address', 'پتہ'],
  advance: ['Advance', 'ایڈوانس'],
  age_bands: ['Age bands (days)', 'اسٹاک کی عمر کی حدیں (دن)'],
  amount: ['Amount', 'رقم'],
  as_of: ['Date', 'تاریخ'],
  account: ['Account', 'اکاؤنٹ'],
  asking_price: ['Asking price', 'مانگی قیمت'],
  seen_asking_price: ['Asking price', 'مانگی قیمت'],
  sections: ['Sections', 'حصے'],
  preset: ['Period', 'عرصہ'],
  bank: ['Bank', 'بینک'],
  battery_cycles: ['Battery cycles', 'بیٹری سائیکل'],
  battery_health: ['Battery health', 'بیٹری ہیلتھ'],
  box: ['Pieces in a box', 'ڈبے میں عدد'],
  brand_id: ['Brand', 'برانڈ'],
  bypass_min: ['Unusual from (skips)', 'کتنے چھوڑے ہوئے چیک زیادہ گنے جائیں'],
  bypass_share: ['Share of own intakes (%)', 'جو موبائل خود لیے ان کا حصہ (%)'],
  carton: ['Pieces in a carton', 'کارٹن میں عدد'],
  cash_tendered: ['Cash given', 'دی گئی نقدی'],
  category: ['Kind', 'قسم'],
  cheque_date: ['Cheque date', 'چیک کی تاریخ'],
  city: ['City', 'شہر'],
  cnic: ['CNIC', 'شناختی کارڈ'],
  code: ['Code', 'کوڈ'],
  condition: ['Condition', 'حالت'],
  cost: ['Cost', 'لاگت'],
  cost_price: ['Cost', 'لاگت'],
  country: ['Country', 'ملک'],
  counted: ['Counted cash', 'گنی ہوئی نقدی'],
  cpid_label: ['Name for CP ID phones', 'CP ID موبائل کا نام'],
  current_password: ['Current password', 'موجودہ پاس ورڈ'],
  cut_amount: ['Cut', 'کٹوتی'],
  date: ['Date', 'تاریخ'],
  date_from: ['From', 'کب سے'],
  date_to: ['To', 'کب تک'],
  days: ['Days', 'دن'],
  description: ['Details', 'تفصیل'],
  device_desc: ['Phone name', 'موبائل کا نام'],
  digits: ['A sign for each digit', 'ہر ہندسے کا نشان'],
  discount: ['Discount', 'رعایت'],
  dozen: ['Pieces in a dozen', 'درجن میں عدد'],
  due_date: ['Return date', 'واپسی کی تاریخ'],
  email: ['Email', 'ای میل'],
  established_year: ['In business since', 'کاروبار کب سے ہے'],
  estimate: ['Likely cost', 'اندازاً خرچہ'],
  expected_back: ['Expected back', 'واپسی کی تاریخ'],
  extra_costs: ['Freight', 'کرایہ / لوڈنگ'],
  fault_text: ['Problem', 'خرابی'],
  fee: ['Service fee', 'سروس فیس'],
  final_cost: ["Lab's charge", 'لیب کے پیسے'],
  foreign_amount: ['Amount sent', 'بھیجی گئی رقم'],
  gigabytes: ['Storage', 'اسٹوریج'],
  grades: ['Grades', 'گریڈ'],
  high_value: ['High value from', 'کتنے سے اوپر کا موبائل مہنگا'],
  hours_from: ['From', 'کب سے'],
  hours_to: ['To', 'کب تک'],
  invoice_prefix: ['Invoice prefix', 'بل نمبر کے شروع میں'],
  kept_amount: ['Cut', 'کٹوتی'],
  kinds: ['Type', 'قسم'],
  label_code_word: ['Code word', 'کوڈ ورڈ'],
  labour: ['Work charge', 'مزدوری'],
  legal_name: ['Registered business name', 'کاروبار کا رجسٹرڈ نام'],
  line_ids: ['What is returned', 'واپس ہونے والا مال'],
  low_margin_pct: ['Thin margin under (%)', 'کم منافع اس سے نیچے (%)'],
  low_units: ['Low product up to', 'کم بکنے والا'],
  markup_pct: ['Markup %', 'لاگت پر منافع %'],
  memo: ['Note', 'نوٹ'],
  model_id: ['Model', 'ماڈل'],
  monthly: ['Monthly amount', 'ماہانہ قسط'],
  months: ['Months', 'مہینے'],
  name: ['Name', 'نام'],
  new_password: ['New password', 'نیا پاس ورڈ'],
  note: ['Note', 'نوٹ'],
  notes: ['Notes', 'نوٹ'],
  opening_balance: ['Opening balance', 'شروع کا بیلنس'],
  opening_cost: ['Cost', 'لاگت'],
  opening_hours: ['Opening hours', 'دکان کے اوقات'],
  opening_qty: ['Quantity', 'تعداد'],
  owner_email: ['Owner email', 'مالک کی ای میل'],
  owner_name: ['Your name', 'آپ کا نام'],
  owner_whatsapp: ['Owner WhatsApp number', 'مالک کا واٹس ایپ نمبر'],
  paid: ['Paid', 'ادا شدہ رقم'],
  paid_now: ['Paid now', 'ابھی دیے'],
  party_id: ['Person', 'شخص'],
  password: ['Password', 'پاس ورڈ'],
  pct: ['Percent', 'فیصد'],
  phone: ['Mobile number', 'موبائل نمبر'],
  pin: ['PIN', 'پن'],
  price: ['Price', 'قیمت'],
  price_code: ['Lakh, thousand and hundred', 'لاکھ، ہزار اور سو کے نشان'],
  promised_at: ['Ready by', 'کب تک تیار'],
  promo_to: ['Offer until', 'آفر کی آخری تاریخ'],
  purchased_at: ['When it was bought', 'خریداری کا وقت'],
  qty: ['Quantity', 'تعداد'],
  qty_delta: ['Change', 'تبدیلی'],
  quoted_cost: ["Lab's quote", 'لیب نے جو پیسے بتائے'],
  rate: ['Rate', 'ریٹ'],
  reason: ['Reason', 'وجہ'],
  receipt_footer: ['Receipt footer', 'رسید کی آخری لائن'],
  receipt_footer_ur: ['Receipt footer (Urdu)', 'رسید کی آخری لائن (اردو)'],
  reference: ['Reference', 'ریفرنس'],
  refund: ['Shop pays now', 'دکان ابھی دے گی'],
  refund_amount: ['Refund', 'واپس کی گئی رقم'],
  registration_no: ['Registration no.', 'رجسٹریشن نمبر'],
  sender_name: ["Sender's name", 'بھیجنے والے کا نام'],
  settled: ['Already paid', 'ادا شدہ رقم'],
  shop_name: ['Shop name', 'دکان کا نام'],
  tagline: ['Tagline', 'ٹیگ لائن'],
  tagline_ur: ['Tagline (Urdu)', 'ٹیگ لائن (اردو)'],
  tax_rate: ['Tax rate %', 'ٹیکس %'],
  terms: ['Terms', 'شرطیں'],
  terms_ur: ['Terms (Urdu)', 'شرطیں (اردو)'],
  total: ['Total', 'کل رقم'],
  top_share: ['Top product from (%)', 'سب سے زیادہ بکنے والا (%)'],
  trade_in: ['Old phone', 'پرانا موبائل'],
  unit_cost: ['Cost of one', 'ایک کی لاگت'],
  unit_price: ['Price of one', 'ایک کی قیمت'],
  until: ['Hold until', 'کب تک رکھیں'],
  variants: ['Colours or sizes', 'رنگ یا سائز'],
  warranty_days: ['Warranty (days)', 'وارنٹی (دن)'],
  warranty_months: ['Warranty (months)', 'وارنٹی (مہینے)'],
  website: ['Website', 'ویب سائٹ'],
  whatsapp: ['WhatsApp number', 'واٹس ایپ نمبر'],
}

/** The messages that schemas refer to by key: `refine(…, 'future')`. */
const schemaMessages: Record<string, [string, string]> = {
  day: ['this is no date.', 'یہ تاریخ درست نہیں۔'],
  tooEarly: ['no shop is that old: look at the year.', 'اتنی پرانی کوئی دکان نہیں: سال دیکھ لیں۔'],
  future: ['a date after today is not possible.', 'آج کے بعد کی تاریخ نہیں ہو سکتی۔'],
  period: ['the first day is after the last.', 'پہلا دن آخری دن کے بعد ہے۔'],
  phone: ['write the full mobile number, such as 03001234567.', 'پورا موبائل نمبر لکھیں، جیسے 03001234567۔'],
  pin: ['use 4 to 6 digits.', '4 سے 6 ہندسے لکھیں۔'],
  rising: ['each must end after the one before it.', 'ہر حد اپنے سے پچھلی حد سے بڑی ہونی چاہیے۔'],
  signs: ['each needs a sign or letter of its own.', 'ہر ایک کا اپنا الگ نشان یا حرف ہونا چاہیے۔'],
  twoDecimals: ['use at most two decimals.', 'اعشاریہ کے بعد زیادہ سے زیادہ دو ہندسے لکھیں۔'],
}

/** Describes what is wrong with a field: by the schema's own message, or by the general ones. */
function describeProblem(issue: Issue): [string, string] {
  const schemaMessage = schemaMessages[issue.message]
  if (schemaMessage) return schemaMessage
  if ((issue.code === 'invalid_type' || issue.code === 'invalid_union') && issue.input == null)
    return ['fill this in.', 'یہ خانہ بھریں۔']
  if (issue.code === 'too_small') {
    const min = String(issue.minimum)
    if (issue.origin === 'string' && min === '1') return ['fill this in.', 'یہ خانہ بھریں۔']
    if (issue.origin === 'string') return [`at least ${min} characters.`, `کم از کم ${min} حروف لکھیں۔`]
    if (issue.origin === 'array') return [`choose at least ${min}.`, `کم از کم ${min} چنیں۔`]
    return issue.inclusive
      ? [`at least ${min}.`, `کم از کم ${min}۔`]
      : [`more than ${min}.`, `${min} سے زیادہ۔`]
  }
  if (issue.code === 'too_big') {
    const max = String(issue.maximum)
    if (issue.origin === 'string') return [`at most ${max} characters.`, `زیادہ سے زیادہ ${max} حروف۔`]
    return [`at most ${max}.`, `زیادہ سے زیادہ ${max}۔`]
  }
  return ['this value is not possible here.', 'یہ یہاں درست نہیں۔']
}
