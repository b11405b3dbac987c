export const controlRefusals = {
  visit_over: {
    status: 403,
    en: 'Your visit to this shop is over. Open it again in the control room.',
    ur: 'اس دکان میں آپ کا وقت ختم ہو چکا ہے۔ کنٹرول روم سے دوبارہ کھولیں۔',
  },
  provider_only: {
    status: 403,
    en: 'Only for the software provider.',
    ur: 'صرف سافٹ ویئر والے کے لیے۔',
  },
  unknown_customer: { status: 404, en: 'This shop was not found.', ur: 'یہ دکان نہیں ملی۔' },
  customer_in_bin: {
    status: 409,
    en: '{{name}} is deleted. Bring it back first.',
    ur: '{{name}} ڈیلیٹ ہو چکی ہے۔ پہلے اسے واپس لائیں۔',
  },
  other_shop_name: {
    status: 422,
    en: 'The name you typed is not the name of this shop: {{name}}.',
    ur: 'جو نام آپ نے لکھا وہ اس دکان کا نہیں: {{name}}۔',
  },
  not_their_user: {
    status: 404,
    en: 'This user does not work in {{name}}.',
    ur: 'یہ یوزر {{name}} میں کام نہیں کرتا۔',
  },
  nobody_reads_requests: {
    status: 409,
    en: 'Your request was not sent: this server has no software provider who would read it.',
    ur: 'آپ کی درخواست نہیں گئی: اس سرور پر اسے پڑھنے والا کوئی سافٹ ویئر والا نہیں۔',
  },
  password_is_set_on_server: {
    status: 409,
    en: 'This server has no software provider who would set a new password. If Veltora runs on your own PC, set it there: the file docs/running.md says how, under "A lost password".',
    ur: 'اس سرور پر نیا پاس ورڈ بنانے والا کوئی سافٹ ویئر والا نہیں۔ اگر ویلٹورا آپ کے اپنے کمپیوٹر پر چلتا ہے تو وہیں بنا لیں: طریقہ فائل \u2068docs/running.md\u2069 میں \u2068"A lost password"\u2069 کے نیچے لکھا ہے۔',
  },
} as const
