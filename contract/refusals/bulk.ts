/** Refusals of a whole spreadsheet. Errors in a single row are shown beside that row. */
export const bulkRefusals = {
  bulk_unreadable: {
    status: 422,
    en: 'This is not an Excel (.xlsx) or CSV file that can be read. Open it in Excel and save it as .xlsx, without a password.',
    ur: 'یہ ایسی ایکسل (xlsx) یا CSV فائل نہیں جو پڑھی جا سکے۔ اسے ایکسل میں کھول کر بغیر پاس ورڈ xlsx میں محفوظ کریں۔',
  },
  bulk_too_large: {
    status: 413,
    en: 'This file holds too much to be read. Copy your rows into a fresh sheet from this page.',
    ur: 'اس فائل میں اتنا کچھ ہے کہ پڑھی نہیں جا سکتی۔ اپنی قطاریں اس صفحے کی نئی شیٹ میں کاپی کریں۔',
  },
  bulk_too_many_rows: {
    status: 422,
    en: 'This sheet has more than {{most}} rows. Split it into smaller files.',
    ur: 'اس شیٹ میں {{most}} سے زیادہ قطاریں ہیں۔ اسے چھوٹی فائلوں میں بانٹ لیں۔',
  },
  bulk_columns_missing: {
    status: 422,
    en: 'These columns were not found: {{columns}}. Check that you chose the right kind of sheet, and leave the names at the top as they are.',
    ur: 'یہ کالم نہیں ملے: {{columns_ur}}۔ دیکھیں کہ شیٹ کی صحیح قسم چنی ہے، اور اوپر کے نام ویسے ہی رہنے دیں۔',
  },
  bulk_letters_lost: {
    status: 422,
    en: 'An ordinary CSV file loses Urdu letters. Save the sheet as Excel (.xlsx) or "CSV UTF-8" and choose it again.',
    ur: 'عام CSV فائل میں اردو کے حروف گم ہو جاتے ہیں۔ شیٹ کو ایکسل (xlsx) یا "CSV UTF-8" میں محفوظ کر کے دوبارہ چنیں۔',
  },
  bulk_merged_cells: {
    status: 422,
    en: 'This file has cells that are merged over several rows. Unmerge them, and write in each row what belongs to it.',
    ur: 'اس فائل میں کئی قطاروں کے خانے ملے (merge) ہوئے ہیں۔ انہیں الگ کریں اور ہر قطار میں اس کی اپنی بات لکھیں۔',
  },
  bulk_several_tabs: {
    status: 422,
    en: 'This file has more than one list: {{tabs}}. Save each of them as a file of its own.',
    ur: 'اس فائل میں ایک سے زیادہ فہرستیں ہیں: {{tabs}}۔ ہر ایک کو الگ فائل میں محفوظ کریں۔',
  },
  bulk_has_errors: {
    status: 422,
    en: 'Some rows have errors, so nothing was imported.',
    ur: 'کچھ قطاروں میں غلطی ہے، اس لیے کچھ امپورٹ نہیں ہوا۔',
  },
  bulk_empty: {
    status: 422,
    en: 'This sheet has no row to import.',
    ur: 'اس شیٹ میں امپورٹ کے لیے کوئی قطار نہیں۔',
  },
} as const
