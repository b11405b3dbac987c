import { z } from 'zod'
import { record } from '../answers.ts'
import { optionalText, phone, text } from '../fields.ts'

/** What the website's form sends. */
export const ShopRequestForm = z.object({
  name: text(120, 2),
  shop_name: text(120, 2),
  city: optionalText(80),
  phone,
  note: optionalText(500),
})
export type ShopRequestForm = z.input<typeof ShopRequestForm>

const PublicInfo = record({
  /** The provider's number. */
  whatsapp: z.string().nullable(),
  /** Whether `/app.apk` is there. */
  android_app: z.boolean(),
})

export const siteApi = {
  'GET /public/info': { answer: PublicInfo },
  'POST /public/shop-requests': { body: ShopRequestForm },
} as const
