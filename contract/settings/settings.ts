import { defaultGrades } from '../stock/values.ts'
import type { CurrencySettings } from '../users/users.ts'

export const businessTypes = ['sole', 'partnership', 'company', 'aop', 'other'] as const
export const provinces = ['punjab', 'sindh', 'kpk', 'balochistan', 'islamabad', 'gb', 'ajk'] as const
export const currencySymbols = ['Rs.', 'Rs', 'PKR', '₨', 'روپے'] as const
export const priceCodeStyles = ['short', 'exact', 'digits'] as const

/** The settings of one shop, as its owner sees them. `null`: not filled in. */
export interface ShopSettings {
  name: string
  name_ur: string | null
  city: string | null
  phone: string | null
  whatsapp: string | null
  /** The language of receipts and messages. */
  default_locale: 'en' | 'ur'

  legal_name: string | null
  tagline: string | null
  tagline_ur: string | null
  address: string | null
  email: string | null
  website: string | null
  business_type: (typeof businessTypes)[number] | null
  registration_no: string | null
  established_year: number | null
  province: (typeof provinces)[number] | null
  opening_hours: string | null
  social: Record<'facebook' | 'instagram' | 'tiktok', string>
  /** The path of the stored logo. Only uploading or removing the logo changes it. */
  logo_path: string | null
  owner_name: string | null
  owner_cnic: string | null

  tax_enabled: boolean
  /** Prices include tax. */
  tax_inclusive: boolean
  tax_rate: number
  /** Bills add no tax on phones, because it was paid at import. */
  phones_tax_at_import: boolean
  ntn: string | null
  strn: string | null
  fbr_pos_id: string | null

  currency: CurrencySettings
  invoice_prefix: string
  receipt_footer: string | null
  receipt_footer_ur: string | null
  terms: string | null
  terms_ur: string | null
  bank_details: Record<'bank' | 'title' | 'account' | 'iban' | 'wallet', string>
  print_prefs: Record<PrintOption, boolean>

  label_code_word: string | null
  price_code: PriceCodePattern | null
  label_prefs: StickerPrefs | null

  /** Staff may sign in with a fingerprint or passkey. This applies to all shops of the owner. */
  fingerprint_staff: boolean
  sale_rules: SaleRules
  audit_prefs: AuditPrefs
  item_prefs: ItemPrefs
  device_prefs: DevicePrefs
}

/**
 * Returns the shop's tax number (NTN), or else the owner's CNIC, which the tax authority accepts, too. A text without digits, such
 * as "none", is ignored.
 */
export const findTaxpayerNumber = ({ ntn, owner_cnic }: Pick<ShopSettings, 'ntn' | 'owner_cnic'>) =>
  [ntn, owner_cnic].find((no) => /\d/.test(no ?? ''))

type PrintOption = 'logo' | 'tagline' | 'ntn' | 'owner' | 'bank' | 'terms' | 'social' | 'qr'

/** `allow`: salesmen may do it. `pin`: only with the owner's PIN. `manager`: only managers and owners may do it. */
type SaleRule = 'allow' | 'manager' | 'pin'
/** When salesmen may sell below the asking price, and when they may change an asking price. */
export type SaleRules = Record<'below_asking' | 'asking_change', SaleRule>

/** The symbols that encode a price on a sticker, so that only the shop can read it. */
export interface PriceCodePattern {
  /** The letters or other symbols that stand for the digits 0 to 9, in this order. */
  digits: string[]
  lakh: string
  thousand: string
  hundred: string
  prefix: string
  postfix: string
  style: (typeof priceCodeStyles)[number]
}

/** The owner's last choices for printing stickers. Width and height are in millimetres, as typed. */
export interface StickerPrefs {
  size: string
  w: string
  h: string
  fields: string[]
  copies: number
  /** What the barcode contains: the IMEI, or the shop's own code. */
  bar: 'imei' | 'code'
  /** The version of this format. */
  v: number
}

interface AuditPrefs {
  /** The four limits, in days, between the five age bands of the stock. */
  age_bands: number[]
  /** From this cost on, in rupees, a unit that sells slowly is reported as valuable. */
  high_value: number
  /** A unit is reported if its asking price is less than this percentage above its cost. */
  low_margin_pct: number
  /** A product with at least this percentage of all sold units is a top product. */
  top_share: number
  /** A product of which at most this many units were sold is a low product. */
  low_units: number
  /**
   * A user is reported if he skipped at least `bypass_min` ID checks, and at least `bypass_share` percent of the checks for the
   * units that he bought.
   */
  bypass_share: number
  bypass_min: number
}

interface ItemPrefs {
  valuation: 'avg' | 'fifo'
  allow_negative_stock: boolean
  /** How many pieces are in each pack. */
  units: Record<'piece' | 'dozen' | 'box' | 'carton', number>
}

interface DevicePrefs {
  require_lock_check: boolean
  /** The grades for used units. */
  grades: string[]
  /** The shop's own label for the PTA status `cpid`. Empty: the usual label. */
  cpid_label: string
}

export const defaultSettings: Omit<ShopSettings, 'name'> = {
  name_ur: null,
  city: null,
  phone: null,
  whatsapp: null,
  default_locale: 'ur',
  legal_name: null,
  tagline: null,
  tagline_ur: null,
  address: null,
  email: null,
  website: null,
  business_type: null,
  registration_no: null,
  established_year: null,
  province: null,
  opening_hours: null,
  social: { facebook: '', instagram: '', tiktok: '' },
  logo_path: null,
  owner_name: null,
  owner_cnic: null,
  tax_enabled: false,
  tax_inclusive: false,
  tax_rate: 0,
  phones_tax_at_import: false,
  ntn: null,
  strn: null,
  fbr_pos_id: null,
  currency: { symbol: 'Rs.', position: 'before', decimals: 0 },
  invoice_prefix: 'INV',
  receipt_footer: null,
  receipt_footer_ur: null,
  terms: null,
  terms_ur: null,
  bank_details: { bank: '', title: '', account: '', iban: '', wallet: '' },
  print_prefs: {
    logo: true,
    tagline: true,
    ntn: true,
    owner: false,
    bank: false,
    terms: true,
    social: false,
    qr: true,
  },
  label_code_word: null,
  price_code: null,
  label_prefs: null,
  fingerprint_staff: false,
  sale_rules: { below_asking: 'manager', asking_change: 'manager' },
  audit_prefs: {
    age_bands: [15, 30, 60, 90],
    high_value: 50_000,
    low_margin_pct: 5,
    top_share: 20,
    low_units: 1,
    bypass_share: 50,
    bypass_min: 3,
  },
  item_prefs: {
    valuation: 'avg',
    allow_negative_stock: false,
    units: { piece: 1, dozen: 12, box: 10, carton: 120 },
  },
  device_prefs: { require_lock_check: false, grades: [...defaultGrades], cpid_label: '' },
}
