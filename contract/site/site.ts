import { z } from 'zod'
import { strictObject } from '../answers.ts'
import { optionalText, phone, text } from '../fields.ts'

export const ShopRequestForm = z.object({
  name: text(120, 2),
  shop_name: text(120, 2),
  city: optionalText(80),
  phone,
  note: optionalText(500),
})
export type ShopRequestForm = z.input<typeof ShopRequestForm>

const PublicInfo = strictObject({
  /** The provider's WhatsApp number. */
  whatsapp: z.string().nullable(),
  /** Whether the server offers `/app.apk`. */
  android_app: z.boolean(),
})

export const siteApi = {
  'GET /public/info': { answer: PublicInfo },
  'POST /public/shop-requests': { body: ShopRequestForm },
} as const
