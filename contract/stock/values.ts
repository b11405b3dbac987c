/* What a unit can be, for screens and server alike. No schemas here: screens load this file. */

/** The goods that are kept one by one, by IMEI or serial number. */
export const deviceCategories = ['phone', 'tablet', 'watch', 'laptop'] as const
export type DeviceCategory = (typeof deviceCategories)[number]

/** Those that a shop of these lines trades. */
export const tradedCategories = ({ mobiles, laptops }: { mobiles: boolean; laptops: boolean }) =>
  deviceCategories.filter((category) => (category === 'laptop' ? laptops : mobiles))

export const deviceConditions = ['box_pack', 'open_box', 'used', 'patched'] as const
export type DeviceCondition = (typeof deviceConditions)[number]

/** What somebody can say of a phone's registration. */
export const ptaAnswers = ['pta_approved', 'non_pta', 'jv', 'cpid'] as const
export const ptaStatuses = [...ptaAnswers, 'unknown'] as const
export type PtaStatus = (typeof ptaStatuses)[number]

/** What the regulator can say of an IMEI. */
export const ptaCheckResults = ['pta_approved', 'non_pta', 'blocked'] as const
export type PtaCheckResult = (typeof ptaCheckResults)[number]

/** How the ID check of a used unit stands. */
export const verificationStatuses = ['not_required', 'pending', 'clear', 'flagged'] as const
export type VerificationStatus = (typeof verificationStatuses)[number]

export const deviceStatuses = [
  'in_stock',
  'on_loan',
  'with_customer_for_approval',
  'sold',
  'in_repair',
  'faulty',
  'returned_to_supplier',
  'transferred',
  'used_for_parts',
] as const
export type DeviceStatus = (typeof deviceStatuses)[number]

/** In the glass case, where it can be sold. */
export const shelfStatuses = ['in_stock', 'faulty'] as const
/** "On hand" of the stock page, and "All stock": what the shop holds. */
export const heldStatuses = [...shelfStatuses, 'in_repair', 'with_customer_for_approval'] as const
/** The shop's own, also what others have on amanat: its cost is in the books. */
export const onHandStatuses = [...heldStatuses, 'on_loan'] as const
/** It has left the shop, and can come in again under the same number. */
export const goneStatuses = ['sold', 'returned_to_supplier', 'transferred'] as const

export const isOnShelf = (status: string) => (shelfStatuses as readonly string[]).includes(status)
export const isOnHand = (status: string) => (onHandStatuses as readonly string[]).includes(status)
/** Taken apart is only what was bought locked. What is missing leaves without its lock, which comes back when it turns up. */
export const isWrittenOff = ({ status, lock_type }: { status: string; lock_type: LockType | null }) =>
  status === 'used_for_parts' && !lock_type
/** No second unit can be entered under its IMEI or serial number. */
export const holdsItsNumber = (status: string) => !(goneStatuses as readonly string[]).includes(status)

/** Amanat as its page lists it. Cancelled loans stand among those that came back. */
export const loanViews = ['out', 'returned', 'sold'] as const

export const deviceEventTypes = [
  'purchased',
  'verified',
  'loaned_out',
  'loan_returned',
  'approval_out',
  'approval_returned',
  'sold',
  'sale_returned',
  'sent_to_repair',
  'repair_returned',
  'marked_faulty',
  'faulty_cleared',
  'returned_to_supplier',
  'price_changed',
  'note',
  'barcode_assigned',
  'label_printed',
  'transferred_out',
  'transferred_in',
  'corrected',
  'lock_checked',
  'reclassified',
  'reserved',
  'unreserved',
  'pta_checked',
  'used_for_parts',
] as const
export type DeviceEventType = (typeof deviceEventTypes)[number]

/** What holds a phone that was bought locked. */
export const lockTypes = ['icloud', 'google', 'other'] as const
export type LockType = (typeof lockTypes)[number]

export const lockAnswers = ['cleared', 'not_cleared', 'na'] as const
/** An item stands in it once it was answered. */
export type LockCheck = Record<string, (typeof lockAnswers)[number]>

/**
 * Nobody can sell it until its lock is gone. A phone that is tied to one network still works, and one that was bought as locked is
 * sold as such.
 */
export const isHeldByLock = (unit: { lock_type: LockType | null; lock_checks: LockCheck | null }) =>
  !unit.lock_type &&
  Object.entries(unit.lock_checks ?? {}).some(
    ([item, answer]) => answer === 'not_cleared' && item !== 'carrier',
  )

export const lockCheckItems = {
  phone: ['activation', 'frp', 'account', 'carrier'],
  tablet: ['activation', 'frp', 'account', 'carrier'],
  watch: ['activation', 'paired', 'account'],
  laptop: ['bios', 'activation', 'mdm'],
} as const satisfies Record<DeviceCategory, readonly string[]>

export const defaultFaults = [
  'camera',
  'lcd',
  'display',
  'dots',
  'lines',
  'touch',
  'board',
  'ram',
  'storage',
  'battery',
  'charging',
  'speaker',
  'mic',
  'earpiece',
  'network',
  'wifi',
  'fingerprint',
  'face_id',
  'buttons',
  'back_glass',
  'body',
  'water',
  'software',
  'dead',
] as const

/** Of used units. */
export const defaultGrades = ['a', 'b', 'refurbished', 'copy'] as const

export const defaultRegionCodes = [
  'LL/A',
  'ZA/A',
  'ZP/A',
  'CH/A',
  'J/A',
  'B/A',
  'AE/A',
  'HN/A',
  'X/A',
  'C/A',
  'KH/A',
] as const
export const defaultSimTypes = ['physical_esim', 'dual_esim', 'dual_physical', 'physical'] as const
export const warrantyGivers = ['shop', 'supplier', 'brand'] as const

/** What lies in a unit's box. */
export const accessoryKinds = [
  'box',
  'charger',
  'cable',
  'earphones',
  'airpods',
  'stylus',
  'keyboard',
  'strap',
  'other',
] as const
export type AccessoryKind = (typeof accessoryKinds)[number]

/** Known by its IMEI; every other unit by its serial number. */
export function takesImei({
  category,
  cellular,
}: {
  category?: DeviceCategory | null
  cellular?: boolean | null
}) {
  if (category === 'tablet' || category === 'watch') return cellular === true
  return category !== 'laptop'
}

export const isApple = ({
  brand_name,
  model_name,
}: {
  brand_name?: string | null
  model_name?: string | null
}) => /apple/i.test(brand_name ?? '') || /^(iphone|ipad|apple watch)/i.test(model_name ?? '')

/** A wrong check digit passes: real phones have them. */
export const isImei = (number: string | null | undefined) => /^\d{15}$/.test(number ?? '')
export const isSerial = (number: string) => /^(?=.*[A-Z\d])[A-Z\d-]{4,24}$/i.test(number.trim())

/** The form in which serial numbers are compared: people write their dashes and blanks as they like. */
export const serialKey = (serial: string) => serial.replace(/[\s-]/g, '').toUpperCase()

/** The check digit of IMEIs and cards: tells a real number from a misread one. */
export function luhnValid(digits: string): boolean {
  const sum = [...digits].reverse().reduce((sum, digit, place) => {
    const value = place % 2 ? Number(digit) * 2 : Number(digit)
    return sum + (value > 9 ? value - 9 : value)
  }, 0)
  return sum % 10 === 0
}
