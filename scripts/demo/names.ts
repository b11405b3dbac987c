/*
 * Makes up the parties of the demo shop in the form in which the server takes them. Customers come
 * one at a time from a generator that pairs first names with family names, while shops, dealers
 * and technicians come from fixed tables through one shared helper. All chance comes from the
 * seeded generator that the caller passes in, so the same seed and the same order of calls give
 * the same parties. A draw that is added or moved therefore changes the values drawn after it.
 */
import type { PartyRequest } from '../../contract/parties.ts'
import type { SeededRandom } from './seeded-random.ts'

/** The people and businesses with which a shop in Hall Road deals. All of them are invented. */

type Name = [name: string, urdu: string]

const men: Name[] = [
  ['Ali', 'علی'],
  ['Usman', 'عثمان'],
  ['Hamid', 'حامد'],
  ['Asif', 'آصف'],
  ['Kashif', 'کاشف'],
  ['Imran', 'عمران'],
  ['Tariq', 'طارق'],
  ['Shahid', 'شاہد'],
  ['Zahid', 'زاہد'],
  ['Naveed', 'نوید'],
  ['Waqas', 'وقاص'],
  ['Faisal', 'فیصل'],
  ['Adnan', 'عدنان'],
  ['Rizwan', 'رضوان'],
  ['Sajid', 'ساجد'],
  ['Nadeem', 'ندیم'],
  ['Irfan', 'عرفان'],
  ['Kamran', 'کامران'],
  ['Zeeshan', 'ذیشان'],
  ['Arslan', 'ارسلان'],
  ['Umar', 'عمر'],
  ['Hassan', 'حسن'],
  ['Junaid', 'جنید'],
  ['Yasir', 'یاسر'],
  ['Akram', 'اکرم'],
  ['Saleem', 'سلیم'],
  ['Rashid', 'راشد'],
  ['Khalid', 'خالد'],
  ['Shoaib', 'شعیب'],
  ['Tanveer', 'تنویر'],
  ['Mudassar', 'مدثر'],
  ['Danish', 'دانش'],
  ['Amjad', 'امجد'],
  ['Pervaiz', 'پرویز'],
]
const women: Name[] = [
  ['Ayesha', 'عائشہ'],
  ['Sana', 'ثناء'],
  ['Nasreen', 'نسرین'],
  ['Rabia', 'رابعہ'],
  ['Fozia', 'فوزیہ'],
  ['Saima', 'صائمہ'],
]
const families: Name[] = [
  ['Butt', 'بٹ'],
  ['Malik', 'ملک'],
  ['Sheikh', 'شیخ'],
  ['Mughal', 'مغل'],
  ['Awan', 'اعوان'],
  ['Bhatti', 'بھٹی'],
  ['Ansari', 'انصاری'],
  ['Qureshi', 'قریشی'],
  ['Dar', 'ڈار'],
  ['Mir', 'میر'],
  ['Khokhar', 'کھوکھر'],
  ['Siddiqui', 'صدیقی'],
  ['Javed', 'جاوید'],
  ['Iqbal', 'اقبال'],
  ['Hussain', 'حسین'],
  ['Raza', 'رضا'],
  ['Khan', 'خان'],
]
const titles: Name[] = [
  ['Haji', 'حاجی'],
  ['Rana', 'رانا'],
  ['Mian', 'میاں'],
  ['Ch.', 'چوہدری'],
]

const areas = [
  'Ichhra',
  'Samanabad',
  'Shahdara',
  'Township',
  'Gulshan-e-Ravi',
  'Mozang',
  'Anarkali',
  'Baghbanpura',
  'Garhi Shahu',
  'Iqbal Town',
  'Johar Town',
  'Green Town',
  'Walton Road',
  'Krishan Nagar',
  'Misri Shah',
  'Data Nagar',
]
const townsAround = ['Kasur', 'Sheikhupura', 'Gujranwala', 'Faisalabad', 'Okara', 'Sialkot', 'Raiwind']

const remarks = [
  'Har jumme ko paise deta hai',
  'Tankhwah 5 tareekh ko milti hai',
  'Phone na uthaye to dukan par jana',
  'Kashif bhai ki zimmedari par udhaar diya',
  'Sirf shaam ko milta hai',
  'Purana gahak, ada karne wala',
  'ہر مہینے کی دس تاریخ کو دیتا ہے',
  'بھائی سے بات کرنی ہے، خود فون نہیں اٹھاتا',
  'Do not give more udhaar',
]

/** Creates people with names, phone numbers and other details. No two people have the same name. */
export function* generatePeople(random: SeededRandom): Generator<PartyRequest> {
  // 34 men's and 6 women's names with 17 family names give 680 pairs, each made once. The
  // generator ends after the last of them, so a caller can't get more than 680 people.
  const pairs = random.shuffle(
    [...men, ...women].flatMap((first) => families.map((family) => ({ first, family }))),
  )
  for (const { first, family } of pairs) {
    // `includes` compares references, which works because the pairs hold the very arrays from
    // `women`. With copied entries, every person would count as a man.
    const isWoman = women.includes(first)
    // For a woman, `random.chance` isn't called at all, so she takes one draw fewer than a man
    // without a title.
    const title: Name | undefined = !isWoman && random.chance(0.15) ? random.pick(titles) : undefined
    const nameParts = title ? [title, first, family] : [first, family]
    const urdu = nameParts.map(([, word]) => word).join(' ')
    // A few names are saved only in Urdu letters, as a salesman typed them.
    const isOnlyUrdu = random.chance(0.08)
    // The town decides about the address, too: `areas` lists parts of Lahore, so a person from
    // another town gets null there and makes no draw for it.
    const isFromLahore = random.chance(0.85)
    yield {
      name: isOnlyUrdu ? urdu : nameParts.map(([word]) => word).join(' '),
      name_ur: isOnlyUrdu || random.chance(0.6) ? urdu : null,
      phone: random.chance(0.95) ? newPhoneNumber(random) : null,
      cnic: random.chance(0.35) ? newCnic(random, isWoman) : null,
      city: isFromLahore ? 'Lahore' : random.pick(townsAround),
      address: isFromLahore && random.chance(0.6) ? random.pick(areas) : null,
      notes: random.chance(0.2) ? random.pick(remarks) : null,
      kinds: ['customer'],
    }
  }
}

/** No network uses numbers that begin like this, so a reminder from the demo shop can't reach a stranger. */
const newPhoneNumber = (random: SeededRandom) =>
  `039${random.wholeNumber(0, 7)}${random.wholeNumber(2_000_000, 9_999_999)}`

/**
 * The last digit is even for a woman and odd for a man, so that the number agrees with the first
 * name: 35202-1234567-4 could belong to Sana, but not to Ali.
 */
const newCnic = (random: SeededRandom, isWoman: boolean) =>
  `35${random.pick([201, 202, 404])}-${random.wholeNumber(1_000_000, 9_999_999)}-${random.pick(isWoman ? [2, 4, 6, 8] : [1, 3, 5, 7, 9])}`

/**
 * Works in two steps: the first call fixes the kinds and the table, and the function that it
 * returns draws one phone number for each entry. An entry without a city gets Lahore, and one
 * without a remark has undefined notes. Only parties of the kind 'shop' are marked as wholesale.
 */
const partyGenerator =
  (kinds: PartyRequest['kinds'], names: [name: string, urdu: string, city?: string, notes?: string][]) =>
  (random: SeededRandom): PartyRequest[] =>
    names.map(([name, name_ur, city = 'Lahore', notes]) => ({
      name,
      name_ur,
      phone: newPhoneNumber(random),
      city,
      notes,
      kinds,
      wholesale: kinds.includes('shop'),
    }))

/**
 * This is a function, not a list: a second call with the same generator draws new phone numbers
 * for the same shops.
 */
export const shops = partyGenerator(
  ['shop', 'customer'],
  [
    ['Rehman Mobiles', 'رحمان موبائلز'],
    ['Al-Noor Communication', 'النور کمیونیکیشن'],
    ['Butt Mobile Zone', 'بٹ موبائل زون'],
    ['City Cell Point', 'سٹی سیل پوائنٹ'],
    ['Bismillah Mobile Centre', 'بسم اللہ موبائل سینٹر'],
    ['Ravi Telecom', 'راوی ٹیلی کام'],
    ['Shalimar Mobiles', 'شالیمار موبائلز'],
    ['New Gulberg Phones', 'نیو گلبرگ فونز'],
    ['Friends Mobile Corner', 'فرینڈز موبائل کارنر'],
    ['Kasur Mobile House', 'قصور موبائل ہاؤس', 'Kasur', 'Maal bus se jata hai, adda Niazi'],
    ['Awan Brothers', 'اعوان برادرز', 'Sheikhupura'],
    ['Sialkot Cell Plaza', 'سیالکوٹ سیل پلازہ', 'Sialkot', 'Hafte ke hafte hisaab'],
  ],
)

export const dealers = partyGenerator(
  ['supplier'],
  [
    ['Madina Traders', 'مدینہ ٹریڈرز'],
    ['Haji Akram (Karachi)', 'حاجی اکرم (کراچی)', 'Karachi', 'Bank mein hi paise mangta hai'],
    ['Speed Impex', 'سپیڈ امپیکس', 'Karachi'],
    ['Sheikh Wholesale Mobiles', 'شیخ ہول سیل موبائلز'],
    ['Gulf Used Phones', 'گلف یوزڈ فونز', 'Karachi', 'Kit Dubai se aati hai, har do hafte baad'],
    ['Lahore Accessories Hub', 'لاہور ایکسیسریز ہب'],
    ['Rafiq & Sons', 'رفیق اینڈ سنز', 'Lahore', 'جمعرات کو حساب لینے آتے ہیں'],
  ],
)

export const technicians = partyGenerator(
  ['technician'],
  [
    ['Ustad Saleem', 'استاد سلیم', 'Lahore', 'Board aur IC ka kaam'],
    ['Ustad Jameel', 'استاد جمیل', 'Lahore', 'Panel aur glass'],
    ['Nadeem Software Lab', 'ندیم سافٹ ویئر لیب'],
  ],
)
