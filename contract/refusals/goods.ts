/** Refusals when goods come in or leave: items, units, new and deleted bills. */
export const goodsRefusals = {
  no_stock: {
    status: 409,
    en: '{{item}}: only {{free}} can be taken, not {{qty}}.',
    ur: '{{item}}: صرف {{free}} نکل سکتے ہیں، {{qty}} نہیں۔',
  },
  pieces_in_repairs: {
    status: 409,
    en: '{{qty}} × {{item}} are on the bills of open repairs, so they are not missing. If one is, first take it off the bill of its repair.',
    ur: '{{item}} کے {{qty}} عدد جاری مرمتوں کے بل پر ہیں، اس لیے یہ کم نہیں ہوئے۔ اگر کوئی واقعی کم ہے تو پہلے اسے اس مرمت کے بل سے ہٹائیں۔',
  },
  pieces_gone: {
    status: 409,
    en: '{{item}}: these pieces are no longer all in the shop.',
    ur: '{{item}}: یہ عدد اب پورے دکان میں موجود نہیں۔',
  },
  cost_in_branch: {
    status: 409,
    en: '{{qty}} × {{item}} went to {{branch}} since, and would have quite another cost there. Undo that transfer first.',
    ur: '{{item}} کے {{qty}} عدد اس کے بعد {{branch}} جا چکے ہیں، اور وہاں ان کی لاگت بہت بدل جاتی۔ پہلے وہ ٹرانسفر واپس کریں۔',
  },
  amount_too_large: {
    status: 422,
    en: 'These figures are too large. Look for a zero too many.',
    ur: 'یہ ہندسے بہت بڑے ہیں۔ دیکھیں کوئی صفر زیادہ تو نہیں لگ گیا۔',
  },
  barcode_taken: {
    status: 409,
    en: 'The barcode {{code}} is already used. Type another, or leave it empty.',
    ur: 'بارکوڈ {{code}} پہلے سے استعمال میں ہے۔ دوسرا لکھیں یا خالی چھوڑ دیں۔',
  },
  bad_imei: {
    status: 422,
    en: '{{unit}}: an IMEI has exactly 15 digits, and the two of a phone differ.',
    ur: '{{unit}}: IMEI پورے 15 ہندسوں کا ہوتا ہے، اور ایک موبائل کے دونوں IMEI الگ ہوتے ہیں۔',
  },
  type_does_not_fit: {
    status: 409,
    en: '{{unit}} cannot become this type, so nothing was changed. Check again to see why.',
    ur: '{{unit}} اس قسم میں نہیں بدل سکتا، اس لیے کچھ نہیں بدلا۔ وجہ دیکھنے کے لیے دوبارہ چیک کریں۔',
  },
  tally_not_allowed: {
    status: 403,
    en: 'Ask the owner for the stock tally sheet first.',
    ur: 'اسٹاک گنتی شیٹ کے لیے پہلے مالک سے اجازت لیں۔',
  },
  request_answered: {
    status: 409,
    en: 'The request of {{name}} has changed meanwhile. Open the page again.',
    ur: '{{name}} کی درخواست اس دوران بدل چکی ہے۔ صفحہ دوبارہ کھولیں۔',
  },
  bad_serial: {
    status: 422,
    en: '{{unit}}: a serial number has 4 to 24 letters, digits or dashes.',
    ur: '{{unit}}: سیریل نمبر میں 4 سے 24 حروف، ہندسے یا ڈیش ہوتے ہیں۔',
  },
  duplicate_imei: {
    status: 409,
    en: '{{number}} belongs to {{unit}}, which is {{state}}.',
    ur: '{{number}} پہلے سے {{unit}} کا نمبر ہے، جو {{state_ur}}۔',
  },
  unit_twice: {
    status: 422,
    en: '{{unit}} stands twice in this list. Remove one.',
    ur: '{{unit}} اس لسٹ میں دو بار ہے۔ ایک ہٹا دیں۔',
  },
  box_pack_has_no_lock: {
    status: 422,
    en: '{{unit}} is box pack: it needs no lock check.',
    ur: '{{unit}} ڈبہ پیک ہے، اس کا لاک چیک نہیں ہوتا۔',
  },
  lock_check_empty: {
    status: 422,
    en: '{{unit}}: choose an answer for at least one lock.',
    ur: '{{unit}}: کم از کم ایک لاک کا جواب چنیں۔',
  },
  pta_needs_imei: {
    status: 422,
    en: '{{unit}} has no IMEI that PTA could check.',
    ur: '{{unit}} کا کوئی IMEI نہیں جو PTA پر چیک ہو سکے۔',
  },
  lock_still_on: {
    status: 422,
    en: '{{unit}}: a lock is still on. Have it removed first.',
    ur: '{{unit}}: لاک ابھی لگا ہوا ہے۔ پہلے لاک ختم کروائیں۔',
  },
  unit_not_free: {
    status: 409,
    en: 'This cannot be done: {{unit}} is {{state}}.',
    ur: 'یہ نہیں ہو سکتا: {{unit}} {{state_ur}}۔',
  },
  not_sellable: {
    status: 409,
    en: '{{unit}} cannot be sold: it is {{state}}.',
    ur: '{{unit}} نہیں بک سکتا: یہ {{state_ur}}۔',
  },
  asking_changed: {
    status: 409,
    en: 'The asking price of {{unit}} has changed. Look at the price once more, then sell.',
    ur: '{{unit}} کی مانگی قیمت بدل گئی ہے۔ قیمت ایک بار پھر دیکھ لیں، پھر بیچیں۔',
  },
  device_flagged: {
    status: 409,
    en: '{{unit}} is suspected stolen. Only the owner can sell it, with a reason.',
    ur: '{{unit}} پر چوری کا شبہ ہے۔ صرف مالک وجہ لکھ کر بیچ سکتا ہے۔',
  },
  approval_required: {
    status: 403,
    en: 'Only the owner or a manager can allow this price.',
    ur: 'اس قیمت کی اجازت صرف مالک یا منیجر دے سکتا ہے۔',
  },
  pin_required: {
    status: 403,
    en: '{{what}}: this price needs the owner’s PIN.',
    ur: '{{what}}: اس قیمت کے لیے مالک کا پن چاہیے۔',
  },
  pin_wrong: {
    status: 403,
    en: 'This is not the owner’s PIN.',
    ur: 'یہ مالک کا پن نہیں ہے۔',
  },
  below_cost: {
    status: 422,
    en: '{{what}} is priced below its cost. Raise the price, or tick that you accept the loss.',
    ur: '{{what}} کی قیمت لاگت سے کم ہے۔ قیمت بڑھائیں یا نقصان منظور کرنے پر نشان لگائیں۔',
  },
  empty_bill: {
    status: 422,
    en: 'This bill comes to nothing. Add goods with a price, or lower the discount.',
    ur: 'اس بل کی رقم صفر بنتی ہے۔ قیمت کے ساتھ مال ڈالیں یا رعایت کم کریں۔',
  },
  paid_above_total: {
    status: 422,
    en: 'More is paid than the bill comes to ({{total}}).',
    ur: 'ادا شدہ رقم بل ({{total}}) سے زیادہ ہے۔',
  },
  udhaar_needs_customer: {
    status: 422,
    en: 'The bill is not paid in full. Choose the customer who owes the rest.',
    ur: 'بل پورا ادا نہیں ہوا۔ وہ گاہک چنیں جس کے ذمے باقی رقم ہے۔',
  },
  advance_needs_customer: {
    status: 422,
    en: 'More came from abroad than the bill. Choose the customer: the rest stays as his advance.',
    ur: 'باہر سے آئی رقم بل سے زیادہ ہے۔ گاہک چنیں: باقی رقم اس کا ایڈوانس رہے گی۔',
  },
  not_as_sent: {
    status: 422,
    en: '{{sent}} rupees came from abroad, but {{paid}} are entered as paid. Enter what came.',
    ur: 'باہر سے {{sent}} روپے آئے ہیں، مگر ادا شدہ رقم {{paid}} لکھی ہے۔ جتنی رقم آئی ہے وہی لکھیں۔',
  },
  change_too_small: {
    status: 422,
    en: 'No more can be kept against old udhaar than the change, and only for a named customer.',
    ur: 'جتنے پیسے گاہک کو واپس دینے ہیں اس سے زیادہ پرانے ادھار میں نہیں رکھے جا سکتے، اور گاہک چننا ضروری ہے۔',
  },
  bad_plan: {
    status: 422,
    en: 'Installments need a customer, a device on the bill, and months that together cover what is left.',
    ur: 'قسطوں کے لیے گاہک اور بل پر ڈیوائس ضروری ہے، اور سب قسطیں مل کر باقی رقم کے برابر ہونی چاہییں۔',
  },
  blocked: {
    status: 409,
    en: '{{no}} cannot be changed or deleted now: something else hangs on it. Undo that first.',
    ur: '{{no}} ابھی تبدیل یا ڈیلیٹ نہیں ہو سکتا: اس کے ساتھ کچھ اور جڑا ہے۔ پہلے وہ واپس کریں۔',
  },
  returned_holds_terms: {
    status: 409,
    en: 'Something on {{no}} came back. To change whose bill it is, or its day, delete that return first.',
    ur: '{{no}} میں سے کچھ واپس آ چکا ہے۔ بل کا نام یا دن بدلنا ہو تو پہلے وہ واپسی ڈیلیٹ کریں۔',
  },
  already_replaced: {
    status: 409,
    en: 'This was already edited. {{no}} took its place.',
    ur: 'یہ پہلے ہی تبدیل ہو چکا ہے۔ اس کی جگہ {{no}} ہے۔',
  },
} as const
