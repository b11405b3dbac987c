/** Refusals of the ID check, and for corrections of a purchase. */
export const buyingRefusals = {
  flag_needs_owner: {
    status: 403,
    en: '{{unit}} is suspected stolen. Only the owner can take that mark off or let it pass.',
    ur: '{{unit}} پر چوری کا شبہ ہے۔ یہ نشان صرف مالک ہٹا سکتا ہے یا اجازت دے سکتا ہے۔',
  },
  papers_stay: {
    status: 409,
    en: '{{unit}} has left the shop. The papers of its ID check cannot be taken away.',
    ur: '{{unit}} دکان سے جا چکا ہے۔ اس کے شناختی چیک کے کاغذات ہٹائے نہیں جا سکتے۔',
  },
  nothing_to_correct: {
    status: 409,
    en: '{{no}} says this already. Nothing was changed.',
    ur: '{{no}} میں پہلے ہی یہی درج ہے۔ کچھ تبدیل نہیں ہوا۔',
  },
  no_purchase_bill: {
    status: 409,
    en: '{{unit}} did not come in on a purchase bill of this shop, so it has no purchase price to change.',
    ur: '{{unit}} اس دکان کے کسی خریداری بل پر نہیں آیا، اس لیے اس کی قیمتِ خرید تبدیل نہیں ہو سکتی۔',
  },
  sold_since_purchase: {
    status: 409,
    en: '{{unit}} was sold since it was bought. Its purchase price can no longer be changed.',
    ur: '{{unit}} خریدنے کے بعد بک چکا ہے۔ اب اس کی قیمتِ خرید تبدیل نہیں ہو سکتی۔',
  },
  price_below_discount: {
    status: 422,
    en: 'This phone carries {{share}} of the bill’s discount, so its price cannot be lower. Edit the bill instead.',
    ur: 'بل کی رعایت میں سے {{share}} اس موبائل کے حصے میں ہے، اس لیے قیمت اس سے کم نہیں ہو سکتی۔ بل تبدیل کریں۔',
  },
  more_back_than_paid: {
    status: 422,
    en: 'Only {{paid}} was paid at this purchase, so no more can come back. Put the difference on the khata.',
    ur: 'اس خریداری پر صرف {{paid}} دیے گئے تھے، اس سے زیادہ واپس نہیں آ سکتے۔ فرق کھاتے میں ڈالیں۔',
  },
} as const
