export const returnRefusals = {
  preview_stale: {
    status: 409,
    en: 'Something here has changed since you opened it. Open it again, and look at it before you save.',
    ur: 'آپ کے کھولنے کے بعد یہاں کچھ بدل گیا ہے۔ اسے دوبارہ کھولیں، اور محفوظ کرنے سے پہلے دیکھ لیں۔',
  },
  already_returned: {
    status: 409,
    en: '{{what}} was already returned, with {{no}}.',
    ur: '{{what}} پہلے ہی {{no}} میں واپس ہو چکا ہے۔',
  },
  line_twice: {
    status: 422,
    en: '{{what}} stands twice on this return.',
    ur: '{{what}} اس واپسی میں دو بار لکھا ہے۔',
  },
  not_returnable: {
    status: 409,
    en: '{{what}} cannot be returned on {{no}}: something has happened to it since.',
    ur: '{{what}} بل {{no}} پر واپس نہیں ہو سکتا: اس کے بعد اس کے ساتھ کچھ اور ہو چکا ہے۔',
  },
  return_above_value: {
    status: 422,
    en: 'What is returned is worth {{value}}. The refund and the cut together cannot be more.',
    ur: 'واپس ہونے والے مال کی قیمت {{value}} ہے۔ واپس کی گئی رقم اور کٹوتی مل کر اس سے زیادہ نہیں ہو سکتیں۔',
  },
  refund_above_paid: {
    status: 422,
    en: 'Only {{most}} of what was paid on this bill can come back. The rest comes off the udhaar.',
    ur: 'اس بل پر دی گئی رقم میں سے صرف {{most}} واپس ہو سکتے ہیں۔ باقی ادھار میں سے کم ہوں گے۔',
  },
  walk_in_has_no_khata: {
    status: 422,
    en: 'This bill is on nobody’s khata. All of the {{value}} must be handed back or kept by the shop.',
    ur: 'یہ بل کسی کے کھاتے میں نہیں۔ پورے {{value}} واپس کرنے ہوں گے یا دکان رکھے گی۔',
  },
  return_money_needs_manager: {
    status: 403,
    en: 'Somebody else entered this purchase. Only the owner or a manager can take money back on it.',
    ur: 'یہ خریداری کسی اور نے لکھی تھی۔ اس پر رقم واپس صرف مالک یا منیجر لے سکتا ہے۔',
  },
  cut_needs_manager: {
    status: 403,
    en: 'Only the owner or a manager can agree to a cut. Ask them to enter this return.',
    ur: 'کٹوتی صرف مالک یا منیجر طے کر سکتا ہے۔ ان سے کہیں کہ یہ واپسی وہ لکھیں۔',
  },
  unpaid_return_needs_manager: {
    status: 403,
    en: 'The seller would keep the money for goods that go back to him. Only the owner or a manager can agree to that. Ask them to enter this return.',
    ur: 'مال واپس جائے گا مگر رقم بیچنے والے کے پاس رہے گی۔ یہ صرف مالک یا منیجر طے کر سکتا ہے۔ ان سے کہیں کہ یہ واپسی وہ لکھیں۔',
  },
  return_not_undone: {
    status: 409,
    en: '{{no}} still stands. Delete it before you enter another return in its place.',
    ur: '{{no}} ابھی قائم ہے۔ اس کی جگہ دوسری واپسی لکھنے سے پہلے اسے ڈیلیٹ کریں۔',
  },
  seller_return_not_replaced: {
    status: 409,
    en: 'To change a return to the seller, delete it and enter it again.',
    ur: 'بیچنے والے کو کی گئی واپسی بدلنے کے لیے اسے ڈیلیٹ کر کے دوبارہ لکھیں۔',
  },
  exchange_below_cost: {
    status: 422,
    en: '{{what}} is priced below its cost. Raise the price, or enter a purchase and a sale and accept the loss there.',
    ur: '{{what}} کی قیمت لاگت سے کم ہے۔ قیمت بڑھائیں، یا الگ خریداری اور سیل لکھ کر وہاں نقصان منظور کریں۔',
  },
} as const
