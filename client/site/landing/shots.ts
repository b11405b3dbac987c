/* The screenshots of the website. `npm run pictures` takes them from the demo shop. */

export const phoneShotSize = { width: 540, height: 1169 }
export const webShotSize = { width: 1280, height: 800 }

export type PhoneShot =
  | 'appearance'
  | 'audit'
  | 'auditrepairs'
  | 'bill'
  | 'billcheck'
  | 'books'
  | 'bulk'
  | 'count'
  | 'expenses'
  | 'finance'
  | 'help'
  | 'hisaab'
  | 'history'
  | 'home'
  | 'invoice'
  | 'itemreports'
  | 'items'
  | 'khata'
  | 'label'
  | 'lending'
  | 'payments'
  | 'purchases'
  | 'repairjob'
  | 'repairlab'
  | 'repairlink'
  | 'reports'
  | 'sale'
  | 'staff'
  | 'sticker'
  | 'stock'
  | 'tablet'
  | 'trade'
  | 'verify'

export type WebShot =
  | 'appearance'
  | 'audit'
  | 'bold'
  | 'books'
  | 'finance'
  | 'home'
  | 'invoice'
  | 'items'
  | 'repairlab'
  | 'repairs'
  | 'stock'
  | 'trade'

/** The languages of the screenshots. Pages in Roman Urdu show the English ones. */
export type ShotLanguage = 'en' | 'ur'

export const shotPath = (shot: PhoneShot | WebShot, language: ShotLanguage, web = false) =>
  `/landing/${web ? 'web-' : ''}${shot}-${language}.webp`
