import { type Rupees, toPaisa } from '../../../contract/money.ts'
import { formatMoney } from '../../../contract/money-text.ts'
import type { AssistantAnswer, LookUpName } from '../../../contract/reports/assistant.ts'
import { adaptToGoods, type NonPhoneGoods } from '../../../contract/words/other-goods.ts'
import type { Database } from '../../core/database/database.ts'
import { formatDay } from '../../core/documents/format.ts'
import { type Asker, canManage, type RequestTo } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { inTimeSlices } from '../../core/time-slices.ts'
import type { Period } from '../figures/periods.ts'
import { type About, type Facts, lookUp } from './look-ups.ts'
import { findNames } from './names.ts'
import { type ParsedQuestion, parseQuestion } from './question.ts'
import { sentences } from './sentences.ts'
import { cueOf, normalizeQuestion } from './words.ts'

/** The maximum length of a question, in characters. Parsing a longer text would block the tills. */
const maxQuestionLength = 300

/**
 * Answers a question without an AI service. The words of the question select one look-up, and the answer says which words were
 * ignored.
 */
export async function answerWithoutService(
  database: Database,
  asker: Asker,
  { question, history, lang }: RequestTo<'POST /ai/chat'>,
): Promise<AssistantAnswer> {
  // Isolates amounts, dates and names, so that they keep their own writing direction in an Urdu line.
  const apart = (value: string | number) => (lang === 'ur' ? `\u2068${value}\u2069` : String(value))
  const { goods } = asker
  // In a shop that sells only laptops, questions about "laptops" are answered like questions about "phones" elsewhere.
  const read = (text: string) => (goods === 'laptops' ? text.replace(/laptops?|لیپ ?ٹاپس?/gi, 'phone') : text)
  const say: Voice['say'] = (name, values = {}) => {
    const [en, roman, ur] = sentences[name]
    return adaptToGoods({ en, roman, ur }, goods)[lang].replace(/\{(\w+)\}/g, (_, hole) =>
      apart(values[hole] ?? ''),
    )
  }

  if (question.length > maxQuestionLength) return { answer: say('notUnderstood'), tools: [] }
  const earlier = history
    .filter(({ role, content }) => role === 'user' && content.length <= maxQuestionLength)
    .map(({ content }) => read(content))
  const asked = read(question)
  const words = normalizeQuestion([...earlier, asked].join(' '))
    .split(' ')
    .filter((word) => !cueOf(word))
  const names = await database.snapshot((tx) => findNames(tx, asker, words))
  // Parse the questions outside of a transaction, because other requests would have to wait for it.
  let before: ParsedQuestion | undefined
  for await (const text of inTimeSlices(earlier)) {
    const meant = parseQuestion(text, asker.day, names, before)
    if (typeof meant === 'object') before = meant
  }
  const meant = parseQuestion(asked, asker.day, names, before)
  if (typeof meant !== 'object') return { answer: say(meant ?? 'notUnderstood'), tools: [] }

  const { name, about, branch } = meant
  const { currency, facts } = await database.snapshot(async (tx) => ({
    currency: (await readShopSettings(tx, asker.shop)).currency,
    facts: await lookUp(tx, { ...asker, shop: branch?.id ?? asker.shop }, name, about),
  }))
  const voice: Voice = { say, money: (rupees) => formatMoney(toPaisa(rupees), currency), goods }
  const writeAnswer = answerWriters[name] as AnswerWriter<LookUpName>
  const lines = writeAnswer(facts, voice, about)
  const answer = [branch?.name, ...remarks(meant, asker, say), ...lines].filter(Boolean).join('\n')
  return { answer, tools: [name] }
}

/** Says which parts of the question the answer leaves out. */
function remarks({ name, about, branch, unread }: ParsedQuestion, asker: Asker, say: Voice['say']): Line[] {
  const isOfTrade = name === 'hisaab' || name === 'best_sellers'
  const isToday = about.period.date_from === asker.day
  const text = unread.join(' ')
  const isWhole = name !== 'rate' && !about.text && !about.staff && !about.accounts && !branch
  return [
    isOfTrade && !isToday && !canManage(asker) && say('onlyToday'),
    !isOfTrade && !isToday && say('onlyNow'),
    name === 'khata' && isWhole && unread.some((word) => !cueOf(word) && !/\d/.test(word))
      ? say('nobodyCalled', { text })
      : !!text && [say('notUsed', { text }), isWhole && say('wholeShop')].filter(Boolean).join(' '),
  ]
}

interface Voice {
  say: (name: keyof typeof sentences, values?: Record<string, string | number>) => string
  money: (rupees: Rupees) => string
  goods: NonPhoneGoods | undefined
}

type Line = string | false | undefined
type AnswerWriter<Name extends LookUpName> = (facts: Facts<Name>, voice: Voice, about: About) => Line[]

const days = ({ date_from, date_to }: Period) =>
  date_from === date_to ? formatDay(date_to) : `${formatDay(date_from)} – ${formatDay(date_to)}`

const writeHisaab: AnswerWriter<'hisaab'> = (
  { for_managers: books, sold_by, ...facts },
  { say, money, goods },
) =>
  sold_by
    ? [
        say('hisaabOf', { days: days(facts) }),
        ...sold_by.map(
          ({ name, sales_total, bills, phones_sold }) =>
            `${name} · ${say(goods === 'items' ? 'salesWithoutPhones' : 'sales', { amount: money(sales_total), bills, phones: phones_sold })}`,
        ),
      ]
    : [
        say('hisaabOf', { days: days(facts) }),
        say(facts.phones_sold && goods !== 'items' ? 'sales' : 'salesWithoutPhones', {
          amount: money(facts.sales_total),
          bills: facts.bills,
          phones: facts.phones_sold,
        }),
        say('onUdhaar', { amount: money(facts.udhaar_given) }),
        books && say('bought', { amount: money(books.purchases_total) }),
        books && say('expenses', { amount: money(books.expenses) }),
        books
          ? say(books.net_profit < 0 ? 'loss' : 'profit', { amount: money(Math.abs(books.net_profit)) })
          : say('booksHidden'),
      ]

const writeKhatas = ({ to_get, to_give }: { to_get: Rupees; to_give: Rupees }, { say, money }: Voice) =>
  say('khatas', { get: money(to_get), give: money(to_give) })

const writeShelf = (rows: Facts<'stock'>['on_shelf'], { say, money }: Voice) =>
  rows.map(({ label, count, lowest_price: low, highest_price: high }) =>
    low && high
      ? say('onShelf', { label, count, price: low === high ? money(low) : `${money(low)} – ${money(high)}` })
      : say('onShelfUnpriced', { label, count }),
  )

const answerWriters: { [Name in LookUpName]: AnswerWriter<Name> } = {
  hisaab: writeHisaab,

  khata(facts, voice, { text }) {
    const person = ({ name, balance }: Facts<'khata'>['named'][number]) =>
      voice.say(balance > 0 ? 'owes' : balance < 0 ? 'isOwed' : 'isClear', {
        name,
        amount: voice.money(Math.abs(balance)),
      })
    if (facts.named.length > 1) {
      const apart = (one: (typeof facts.named)[number]) => ({
        ...one,
        name: [one.name, one.known_by].filter(Boolean).join(' · '),
      })
      const rest = facts.named_in_all - facts.named.length
      return [
        ...facts.named.map((one) => person(apart(one))),
        rest > 0 && voice.say('moreNamesakes', { count: rest, text }),
      ]
    }
    if (facts.named.length) return facts.named.map(person)
    return [
      text && voice.say('nobodyCalled', { text }),
      writeKhatas(facts, voice),
      ...facts.owe_most.map(person),
      ...facts.are_owed_most.slice(0, 3).map(person),
    ]
  },

  phone_by_imei({ phones, for_managers }, { say, money }, { text }) {
    if (!phones.length) return [say('noSuchPhone', { text })]
    return phones.flatMap(({ label, imei, status, came_in_on, holder, asking_price }, at) => {
      const bought = for_managers?.[at]
      return [
        say('phone', { label, imei }),
        `${say(status)}${holder ? ` · ${holder}` : ''}`,
        say('cameIn', { day: formatDay(came_in_on) }) + (bought?.seller ? ` · ${bought.seller}` : ''),
        asking_price !== null && say('asking', { amount: money(asking_price) }),
        bought && say('cost', { amount: money(bought.cost) }),
      ]
    })
  },

  stock(facts, voice, { text }) {
    const { say, money, goods } = voice
    if (text)
      return facts.on_shelf.length
        ? [
            // "How many laptops?" asks for one number, whatever their models.
            facts.on_shelf.length > 1 && say('inAll', { count: facts.in_all }),
            ...writeShelf(facts.on_shelf, voice),
          ]
        : [say('notInStock', { text })]
    return [
      // A shop that sells only accessories gets no number of phones, unless it has some.
      (facts.devices > 0 || goods !== 'items') &&
        say(goods ? 'devicesWithoutPhones' : 'devices', {
          count: facts.devices,
          phones: facts.of_them_phones,
          ready: facts.ready_to_sell,
        }),
      facts.item_pieces > 0 && say('items', { pieces: facts.item_pieces, low: facts.items_running_low }),
      facts.for_managers && say('stockValue', { amount: money(facts.for_managers.stock_value) }),
      ...writeShelf(facts.on_shelf, voice),
    ]
  },

  rate: ({ on_shelf, last_sold }, voice, { text }) =>
    text
      ? [
          ...(on_shelf.length ? writeShelf(on_shelf, voice) : [voice.say('notInStock', { text })]),
          ...last_sold.map(({ label, day, price }) =>
            voice.say('lastSold', { label, day: formatDay(day), amount: voice.money(price) }),
          ),
        ]
      : [voice.say(voice.goods ? 'whichRateOfGoods' : 'whichRate')],

  best_sellers({ in_all, amount_in_all, devices, items, ...period }, { say, money }, { text, staff }) {
    const best = [...devices, ...items]
    // Never answer that nothing was sold: goods that were typed as free text aren't in these lists.
    const none = text ? 'noneSold' : 'noBestSellers'
    return [
      staff?.map(({ name }) => name).join(', '),
      say(best.length ? (text ? 'soldOfThese' : 'bestOf') : none, {
        days: days(period),
        text,
        count: in_all,
        amount: money(amount_in_all),
      }),
      ...best.map(({ label, sold, amount }) => say('best', { label, count: sold, amount: money(amount) })),
    ]
  },

  today_overview: (facts, voice, about) =>
    about.accounts
      ? (facts.for_managers?.accounts?.map(({ name, balance }) => `${name}: ${voice.money(balance)}`) ?? [
          voice.say('booksHidden'),
        ])
      : [
          ...writeHisaab(facts, voice, about),
          facts.for_managers &&
            voice.say('money', {
              cash: voice.money(facts.for_managers.cash_in_drawer),
              bank: voice.money(facts.for_managers.in_bank_and_wallets),
            }),
          !!facts.for_managers?.cheques_and_money_on_its_way &&
            voice.say('onItsWay', { amount: voice.money(facts.for_managers.cheques_and_money_on_its_way) }),
          writeKhatas(facts, voice),
          facts.installments_due_today + facts.installments_overdue > 0 &&
            voice.say('installments', {
              due: facts.installments_due_today,
              late: facts.installments_overdue,
            }),
        ],
}
