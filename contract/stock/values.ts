/* The fixed values of units. Don't import schemas here, so that screens don't have to load the schema library. */

export const deviceCategories = ['phone', 'tablet', 'watch', 'laptop'] as const
export type DeviceCategory = (typeof deviceCategories)[number]

/** The categories of units that a shop sells. */
export const listTradedCategories = ({ mobiles, laptops }: { mobiles: boolean; laptops: boolean }) =>
  deviceCategories.filter((category) => (category === 'laptop' ? laptops : mobiles))

export const deviceConditions = ['box_pack', 'open_box', 'used', 'patched'] as const
export type DeviceCondition = (typeof deviceConditions)[number]

/** The PTA statuses that a user can choose. */
export const ptaAnswers = ['pta_approved', 'non_pta', 'jv', 'cpid'] as const
export const ptaStatuses = [...ptaAnswers, 'unknown'] as const
export type PtaStatus = (typeof ptaStatuses)[number]

export const ptaCheckResults = ['pta_approved', 'non_pta', 'blocked'] as const
export type PtaCheckResult = (typeof ptaCheckResults)[number]

/** The status of a used unit's ID check. */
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

/** The statuses of units on the shelf, where customers can buy them. */
export const shelfStatuses = ['in_stock', 'faulty'] as const
/** The statuses of the units that the stock page counts as "On hand" and "All stock". */
export const stockPageStatuses = [...shelfStatuses, 'in_repair', 'with_customer_for_approval'] as const
/** The statuses of units that belong to the shop, including units on amanat. */
export const ownedStatuses = [...stockPageStatuses, 'on_loan'] as const
/** The statuses of units that have left the shop. A unit with the same IMEI can be added again. */
export const leftShopStatuses = ['sold', 'returned_to_supplier', 'transferred'] as const

export const isOnShelf = (status: string) => (shelfStatuses as readonly string[]).includes(status)
export const isOwnedByShop = (status: string) => (ownedStatuses as readonly string[]).includes(status)
/**
 * Whether a unit was written off as lost. Units that were taken apart have the same status, but they also have a `lock_type`,
 * because only locked phones are taken apart.
 */
export const isWrittenOff = ({ status, lock_type }: { status: string; lock_type: LockType | null }) =>
  status === 'used_for_parts' && !lock_type
/** While this is true, no other unit with the same IMEI or serial number can be entered. */
export const blocksNumberReuse = (status: string) => !(leftShopStatuses as readonly string[]).includes(status)

/** The lists on the amanat page. `returned` includes cancelled loans. */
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

/** The account to which a phone is locked, if it was bought locked. */
export const lockTypes = ['icloud', 'google', 'other'] as const
export type LockType = (typeof lockTypes)[number]

export const lockAnswers = ['cleared', 'not_cleared', 'na'] as const
/** The answers of the lock check. Questions without an answer are missing. */
export type LockCheck = Record<string, (typeof lockAnswers)[number]>

/**
 * Whether a failed lock check prevents the sale. A phone that was bought as locked can be sold, and so can one that is only
 * locked to a network.
 */
export const isSaleBlockedByLock = (unit: { lock_type: LockType | null; lock_checks: LockCheck | null }) =>
  !unit.lock_type &&
  Object.entries(unit.lock_checks ?? {}).some(
    ([question, answer]) => answer === 'not_cleared' && question !== 'carrier',
  )

/** The questions of the lock check, for each category of units. */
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

/** The grades for used units. */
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

/** Box items: the things that can be in a unit's box. */
export const boxItemKinds = [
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
export type BoxItemKind = (typeof boxItemKinds)[number]

/** Whether a unit has an IMEI. All others have a serial number. */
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

/** Accepts a wrong check digit, because some real phones have one. */
export const isImei = (number: string | null | undefined) => /^\d{15}$/.test(number ?? '')
export const isSerial = (number: string) => /^(?=.*[A-Z\d])[A-Z\d-]{4,24}$/i.test(number.trim())

/** Normalizes a serial number for comparison: ignores hyphens, blanks and lower case. */
export const normalizeSerial = (serial: string) => serial.replace(/[\s-]/g, '').toUpperCase()

/** Checks the last digit of an IMEI or card number, which detects misread numbers. */
export function luhnValid(digits: string): boolean {
  const sum = [...digits].reverse().reduce((sum, digit, index) => {
    const value = index % 2 ? Number(digit) * 2 : Number(digit)
    return sum + (value > 9 ? value - 9 : value)
  }, 0)
  return sum % 10 === 0
}
