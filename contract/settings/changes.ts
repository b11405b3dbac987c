/*
 * Checks the settings that an owner sends and describes the settings that the server answers with.
 * A request may hold any subset of the fields, and each field present is trimmed, limited or
 * filled in by its own schema. The same field schemas, made required again, build the full answer,
 * where the logo path is added and the fields that need protection are wrapped in `secret`. The
 * route table at the end ties the two schemas to their requests.
 */
import { z } from 'zod'
import { noSecret, secret, strictObject } from '../answers.ts'
import { maxRupees, phone } from '../fields.ts'
import { isLandline } from '../typed/phones.ts'
import {
  businessTypes,
  currencySymbols,
  defaultSettings,
  priceCodeStyles,
  provinces,
  type ShopSettings,
} from './settings.ts'

/** A text that the user can remove: a blank text becomes `null`. */
const clearableText = (maxLength: number) =>
  z
    .string()
    .nullable()
    .transform((value) => value?.trim() || null)
    .pipe(z.string().max(maxLength).nullable())
/**
 * Trimming comes before the length check, so spaces around the text don't count towards the limit.
 * A missing key takes the default, but `null` is refused, unlike in `clearableText`.
 */
const socialPage = z.string().trim().max(120).default('')
const bankDetail = z.string().trim().max(200).default('')
/**
 * Both ends are allowed, and so are fractions such as 12.5.
 */
const percent = z.number().min(0).max(100)
/**
 * Starts at 1, so that a pack can't hold zero pieces and the first age band can't end at day 0.
 */
const positiveInteger = z.number().int().min(1).max(100_000)

/**
 * The inner defaults come from the settings of a new shop, not from what this shop has stored. For
 * example, `sale_rules: { below_asking: 'pin' }` parses with `asking_change: 'manager'`, even if
 * the shop had chosen `allow`. To keep the other inner values, a client must send the whole
 * object.
 */
const { audit_prefs, device_prefs, item_prefs, print_prefs, sale_rules } = defaultSettings
/**
 * Typing the option by the keys of `print_prefs` makes a misspelt name a compile error.
 */
const printOption = (option: keyof typeof print_prefs) => z.boolean().default(print_prefs[option])

/**
 * The `u` flag makes `\S` match a whole code point. Without it, an emoji would count as two
 * characters and be refused. A letter followed by a separate combining mark is still two code
 * points and doesn't pass.
 */
const priceSymbol = z.string().regex(/^\S$/u)
/**
 * A magnitude may go without a symbol. `encodeWithPattern` then skips it and counts in the next
 * smaller one: 285,000 in the short style becomes 285T instead of 285L.
 */
const magnitudeSymbol = z.union([z.literal(''), priceSymbol])
/**
 * Without the `u` flag the length is counted in UTF-16 units, so an emoji uses two of the eight.
 */
const codeAffix = z.string().regex(/^\S{0,8}$/)
/**
 * A set drops duplicates, so its size falls below the length once two symbols are equal. Upper and
 * lower case count as different. `PriceCode` removes unused magnitudes first, because two of them
 * would otherwise count as duplicates. Digits and magnitudes are checked separately, so they may
 * share a symbol.
 */
const areAllDifferent = (symbols: string[]) => new Set(symbols).size === symbols.length

/**
 * The symbols with which the shop writes secret prices on stickers: one for each digit, and one each for lakh, thousand and
 * hundred.
 */
export const PriceCode = z
  .object({
    digits: z.array(priceSymbol).length(10).refine(areAllDifferent, 'signs'),
    lakh: magnitudeSymbol,
    thousand: magnitudeSymbol,
    hundred: magnitudeSymbol,
    prefix: codeAffix.default(''),
    postfix: codeAffix.default(''),
    style: z.enum(priceCodeStyles),
  })
  .refine(
    ({ lakh, thousand, hundred }) => areAllDifferent([lakh, thousand, hundred].filter(Boolean)),
    'signs',
  )

/**
 * The `SaleRule` type in settings.ts lists the same values. A value added only here still
 * compiles, because the cast on `AllSettings` hides the difference, so change both together.
 */
const saleRule = z.enum(['allow', 'manager', 'pin'])

/**
 * The settings that the owner can change. If a field is an object, the whole object is replaced. Don't give these fields defaults:
 * a default would also change settings that the request doesn't contain.
 */
export const SettingsChanges = z
  .object({
    name: z.string().trim().min(2).max(120),
    name_ur: clearableText(120),
    city: clearableText(80),
    phone: z
      .string()
      .refine((number) => isLandline(number) || phone.safeParse(number).success, 'phone')
      .nullable(),
    whatsapp: phone.nullable(),
    default_locale: z.enum(['en', 'ur']),

    legal_name: clearableText(200),
    tagline: clearableText(120),
    tagline_ur: clearableText(120),
    address: clearableText(300),
    email: clearableText(120),
    website: clearableText(160),
    business_type: z.enum(businessTypes).nullable(),
    registration_no: clearableText(40),
    established_year: z.number().int().min(1900).max(2100).nullable(),
    province: z.enum(provinces).nullable(),
    opening_hours: clearableText(120),
    social: z.object({ facebook: socialPage, instagram: socialPage, tiktok: socialPage }),
    owner_name: clearableText(120),
    // The CNIC may be incomplete, because it is only printed.
    owner_cnic: clearableText(20),

    tax_enabled: z.boolean(),
    tax_inclusive: z.boolean(),
    tax_rate: percent,
    phones_tax_at_import: z.boolean(),
    ntn: clearableText(40),
    strn: clearableText(40),
    fbr_pos_id: clearableText(40),

    currency: z.object({
      symbol: z.enum(currencySymbols),
      position: z.enum(['before', 'after']),
      decimals: z.union([z.literal(0), z.literal(2)]),
    }),
    invoice_prefix: z.string().trim().min(1).max(10),
    receipt_footer: clearableText(500),
    receipt_footer_ur: clearableText(500),
    terms: clearableText(1000),
    terms_ur: clearableText(1000),
    bank_details: z.object({
      bank: bankDetail,
      title: bankDetail,
      account: bankDetail,
      iban: bankDetail,
      wallet: bankDetail,
    }),
    print_prefs: z.object({
      logo: printOption('logo'),
      tagline: printOption('tagline'),
      ntn: printOption('ntn'),
      owner: printOption('owner'),
      bank: printOption('bank'),
      terms: printOption('terms'),
      social: printOption('social'),
      qr: printOption('qr'),
    }),

    label_code_word: z
      .string()
      .regex(/^[A-Z]{10}$/)
      .refine((word) => areAllDifferent([...word]), 'signs')
      .nullable(),
    price_code: PriceCode.nullable(),
    label_prefs: z
      .object({
        size: z.string().max(20),
        w: z.string().max(10),
        h: z.string().max(10),
        fields: z.array(z.string().max(20)).max(40),
        copies: z.number().int().min(1).max(1000),
        bar: z.enum(['imei', 'code']),
        v: z.number().int(),
      })
      .nullable(),

    fingerprint_staff: z.boolean(),
    sale_rules: z.object({
      below_asking: saleRule.default(sale_rules.below_asking),
      asking_change: saleRule.default(sale_rules.asking_change),
    }),
    audit_prefs: z.object({
      age_bands: z
        .array(positiveInteger)
        .length(4)
        .refine(
          (bands) => bands.every((band, index) => index === 0 || band > (bands[index - 1] ?? 0)),
          'rising',
        )
        .default(audit_prefs.age_bands),
      high_value: z.number().min(0).max(maxRupees).default(audit_prefs.high_value),
      low_margin_pct: noSecret(percent.default(audit_prefs.low_margin_pct), 'a threshold, no figure'),
      top_share: percent.default(audit_prefs.top_share),
      low_units: z.number().int().min(0).max(100_000).default(audit_prefs.low_units),
      bypass_share: percent.default(audit_prefs.bypass_share),
      bypass_min: z.number().int().min(0).max(100_000).default(audit_prefs.bypass_min),
    }),
    item_prefs: z.object({
      valuation: z.enum(['avg', 'fifo']).default(item_prefs.valuation),
      allow_negative_stock: z.boolean().default(item_prefs.allow_negative_stock),
      units: z
        .object({
          piece: z.number().min(1).max(1).default(1),
          dozen: positiveInteger.default(item_prefs.units.dozen),
          box: positiveInteger.default(item_prefs.units.box),
          carton: positiveInteger.default(item_prefs.units.carton),
        })
        .default(item_prefs.units),
    }),
    device_prefs: z.object({
      require_lock_check: z.boolean().default(device_prefs.require_lock_check),
      grades: z.array(z.string().trim().toLowerCase().min(1).max(30)).max(30).default(device_prefs.grades),
      cpid_label: z.string().trim().max(20).default(device_prefs.cpid_label),
    }),
  })
  .partial()
/**
 * This is the type before parsing, as a client writes it: inner keys with a default may be left
 * out. `item_prefs: {}` fits, and parsing fills it in.
 */
export type SettingsChanges = z.input<typeof SettingsChanges>

/**
 * `required` undoes `partial` for the outer fields only; nullable ones may still be `null`. A
 * field added to `SettingsChanges` therefore also shows up in the answer. If it must be protected,
 * wrap it below the spread in `AllSettings`, because the later key wins.
 */
const changeableFields = SettingsChanges.required().shape

/** All settings. The price codes are secret, because they reveal the cost to whoever reads a sticker. */
const AllSettings = strictObject({
  ...changeableFields,
  logo_path: z.string().nullable(),
  label_code_word: secret(changeableFields.label_code_word),
  price_code: secret(changeableFields.price_code),
  owner_cnic: secret(changeableFields.owner_cnic),
}) as z.ZodType as z.ZodType<ShopSettings, ShopSettings>

/**
 * `logo_path` isn't part of the PATCH body, and `z.object` drops unknown keys, so the logo changes
 * only through its own routes.
 */
export const settingsApi = {
  'GET /shops/current': { answer: AllSettings },
  'PATCH /shops/current': { body: SettingsChanges },
  'POST /shops/current/clock': {},
  'POST /shops/current/logo': {},
  'DELETE /shops/current/logo': {},
} as const
