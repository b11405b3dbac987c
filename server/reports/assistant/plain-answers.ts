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
import { type Facts, type LookUpFilter, lookUp } from './look-ups.ts'
import { findNames } from './names.ts'
import { type ParsedQuestion, parseQuestion } from './question.ts'
import { sentences } from './sentences.ts'
import { findCue, normalizeQuestion } from './words.ts'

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
  const isolateDirection = (value: string | number) =>
    lang === 'ur' ? `\u2068${value}\u2069` : String(value)
  const { goods } = asker
  // In a shop that sells only laptops, questions about "laptops" are answered like questions about "phones" elsewhere.
  const replaceLaptops = (text: string) =>
    goods === 'laptops' ? text.replace(/laptops?|لیپ ?ٹاپس?/gi, 'phone') : text
  const say: Formatter['say'] = (name, values = {}) => {
    const [en, roman, ur] = sentences[name]
    return adaptToGoods({ en, roman, ur }, goods)[lang].replace(/\{(\w+)\}/g, (_, placeholder) =>
      isolateDirection(values[placeholder] ?? ''),
    )
  }

  if (question.length > maxQuestionLength) return { answer: say('notUnderstood'), tools: [] }
  const previousQuestions = history
    .filter(({ role, content }) => role === 'user' && content.length <= maxQuestionLength)
    .map(({ content }) => replaceLaptops(content))
  const latestQuestion = replaceLaptops(question)
  const words = normalizeQuestion([...previousQuestions, latestQuestion].join(' '))
    .split(' ')
    .filter((word) => !findCue(word))
  const names = await database.snapshot((tx) => findNames(tx, asker, words))
  // Parse the questions outside of a transaction, because other requests would have to wait for it.
  let previousQuestion: ParsedQuestion | undefined
  for await (const text of inTimeSlices(previousQuestions)) {
    const parsed = parseQuestion(text, asker.day, names, previousQuestion)
    if (typeof parsed === 'object') previousQuestion = parsed
  }
  const parsed = parseQuestion(latestQuestion, asker.day, names, previousQuestion)
  if (typeof parsed !== 'object') return { answer: say(parsed ?? 'notUnderstood'), tools: [] }

  const { lookUpName, filter, branch } = parsed
  const { currency, facts } = await database.snapshot(async (tx) => ({
    currency: (await readShopSettings(tx, asker.shop)).currency,
    facts: await lookUp(tx, { ...asker, shop: branch?.id ?? asker.shop }, lookUpName, filter),
  }))
  const formatter: Formatter = { say, money: (rupees) => formatMoney(toPaisa(rupees), currency), goods }
  const writeAnswer = answerWriters[lookUpName] as AnswerWriter<LookUpName>
  const lines = writeAnswer(facts, formatter, filter)
  const answer = [branch?.name, ...listRemarks(parsed, asker, say), ...lines].filter(Boolean).join('\n')
  return { answer, tools: [lookUpName] }
}

/** Says which parts of the question the answer leaves out. */
function listRemarks(
  { lookUpName, filter, branch, ignoredWords }: ParsedQuestion,
  asker: Asker,
  say: Formatter['say'],
): Line[] {
  const isAboutTrade = lookUpName === 'hisaab' || lookUpName === 'best_sellers'
  const isToday = filter.period.date_from === asker.day
  const text = ignoredWords.join(' ')
  const coversWholeShop =
    lookUpName !== 'rate' && !filter.text && !filter.staff && !filter.accounts && !branch
  return [
    isAboutTrade && !isToday && !canManage(asker) && say('onlyToday'),
    !isAboutTrade && !isToday && say('onlyNow'),
    lookUpName === 'khata' &&
    coversWholeShop &&
    ignoredWords.some((word) => !findCue(word) && !/\d/.test(word))
      ? say('nobodyCalled', { text })
      : !!text && [say('notUsed', { text }), coversWholeShop && say('wholeShop')].filter(Boolean).join(' '),
  ]
}

interface Formatter {
  say: (name: keyof typeof sentences, values?: Record<string, string | number>) => string
  money: (rupees: Rupees) => string
  goods: NonPhoneGoods | undefined
}

type Line = string | false | undefined
type AnswerWriter<Name extends LookUpName> = (
  facts: Facts<Name>,
  formatter: Formatter,
  filter: LookUpFilter,
) => Line[]

const formatPeriod = ({ date_from, date_to }: Period) =>
  date_from === date_to ? formatDay(date_to) : `${formatDay(date_from)} – ${formatDay(date_to)}`

const writeHisaab: AnswerWriter<'hisaab'> = (
  { for_managers: managerFigures, sold_by, ...facts },
  { say, money, goods },
) =>
  sold_by
    ? [
        say('hisaabOf', { days: formatPeriod(facts) }),
        ...sold_by.map(
          ({ name, sales_total, bills, phones_sold }) =>
            `${name} · ${say(goods === 'items' ? 'salesWithoutPhones' : 'sales', { amount: money(sales_total), bills, phones: phones_sold })}`,
        ),
      ]
    : [
        say('hisaabOf', { days: formatPeriod(facts) }),
        say(facts.phones_sold && goods !== 'items' ? 'sales' : 'salesWithoutPhones', {
          amount: money(facts.sales_total),
          bills: facts.bills,
          phones: facts.phones_sold,
        }),
        say('onUdhaar', { amount: money(facts.udhaar_given) }),
        managerFigures && say('bought', { amount: money(managerFigures.purchases_total) }),
        managerFigures && say('expenses', { amount: money(managerFigures.expenses) }),
        managerFigures
          ? say(managerFigures.net_profit < 0 ? 'loss' : 'profit', {
              amount: money(Math.abs(managerFigures.net_profit)),
            })
          : say('booksHidden'),
      ]

const writeKhatas = ({ to_get, to_give }: { to_get: Rupees; to_give: Rupees }, { say, money }: Formatter) =>
  say('khatas', { get: money(to_get), give: money(to_give) })

const writeShelf = (rows: Facts<'stock'>['on_shelf'], { say, money }: Formatter) =>
  rows.map(({ label, count, lowest_price: low, highest_price: high }) =>
    low && high
      ? say('onShelf', { label, count, price: low === high ? money(low) : `${money(low)} – ${money(high)}` })
      : say('onShelfUnpriced', { label, count }),
  )

const answerWriters: { [Name in LookUpName]: AnswerWriter<Name> } = {
  hisaab: writeHisaab,

  khata(facts, formatter, { text }) {
    const describePerson = ({ name, balance }: Facts<'khata'>['named'][number]) =>
      formatter.say(balance > 0 ? 'owes' : balance < 0 ? 'isOwed' : 'isClear', {
        name,
        amount: formatter.money(Math.abs(balance)),
      })
    if (facts.named.length > 1) {
      const withKnownBy = (person: (typeof facts.named)[number]) => ({
        ...person,
        name: [person.name, person.known_by].filter(Boolean).join(' · '),
      })
      const remainingCount = facts.named_in_all - facts.named.length
      return [
        ...facts.named.map((person) => describePerson(withKnownBy(person))),
        remainingCount > 0 && formatter.say('moreNamesakes', { count: remainingCount, text }),
      ]
    }
    if (facts.named.length) return facts.named.map(describePerson)
    return [
      text && formatter.say('nobodyCalled', { text }),
      writeKhatas(facts, formatter),
      ...facts.owe_most.map(describePerson),
      ...facts.are_owed_most.slice(0, 3).map(describePerson),
    ]
  },

  phone_by_imei({ phones, for_managers }, { say, money }, { text }) {
    if (!phones.length) return [say('noSuchPhone', { text })]
    return phones.flatMap(({ label, imei, status, came_in_on, holder, asking_price }, index) => {
      const purchase = for_managers?.[index]
      return [
        say('phone', { label, imei }),
        `${say(status)}${holder ? ` · ${holder}` : ''}`,
        say('cameIn', { day: formatDay(came_in_on) }) + (purchase?.seller ? ` · ${purchase.seller}` : ''),
        asking_price !== null && say('asking', { amount: money(asking_price) }),
        purchase && say('cost', { amount: money(purchase.cost) }),
      ]
    })
  },

  stock(facts, formatter, { text }) {
    const { say, money, goods } = formatter
    if (text)
      return facts.on_shelf.length
        ? [
            // "How many laptops?" asks for one number, whatever their models.
            facts.on_shelf.length > 1 && say('inAll', { count: facts.in_all }),
            ...writeShelf(facts.on_shelf, formatter),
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
      ...writeShelf(facts.on_shelf, formatter),
    ]
  },

  rate: ({ on_shelf, last_sold }, formatter, { text }) =>
    text
      ? [
          ...(on_shelf.length ? writeShelf(on_shelf, formatter) : [formatter.say('notInStock', { text })]),
          ...last_sold.map(({ label, day, price }) =>
            formatter.say('lastSold', { label, day: formatDay(day), amount: formatter.money(price) }),
          ),
        ]
      : [formatter.say(formatter.goods ? 'whichRateOfGoods' : 'whichRate')],

  best_sellers({ in_all, amount_in_all, devices, items, ...period }, { say, money }, { text, staff }) {
    const goods = [...devices, ...items]
    // Never answer that nothing was sold: goods that were typed as free text aren't in these lists.
    const notFoundSentence = text ? 'noneSold' : 'noBestSellers'
    return [
      staff?.map(({ name }) => name).join(', '),
      say(goods.length ? (text ? 'soldOfThese' : 'bestOf') : notFoundSentence, {
        days: formatPeriod(period),
        text,
        count: in_all,
        amount: money(amount_in_all),
      }),
      ...goods.map(({ label, sold, amount }) => say('best', { label, count: sold, amount: money(amount) })),
    ]
  },

  today_overview: (facts, formatter, filter) =>
    filter.accounts
      ? (facts.for_managers?.accounts?.map(({ name, balance }) => `${name}: ${formatter.money(balance)}`) ?? [
          formatter.say('booksHidden'),
        ])
      : [
          ...writeHisaab(facts, formatter, filter),
          facts.for_managers &&
            formatter.say('money', {
              cash: formatter.money(facts.for_managers.cash_in_drawer),
              bank: formatter.money(facts.for_managers.in_bank_and_wallets),
            }),
          !!facts.for_managers?.cheques_and_money_on_its_way &&
            formatter.say('onItsWay', {
              amount: formatter.money(facts.for_managers.cheques_and_money_on_its_way),
            }),
          writeKhatas(facts, formatter),
          facts.installments_due_today + facts.installments_overdue > 0 &&
            formatter.say('installments', {
              due: facts.installments_due_today,
              late: facts.installments_overdue,
            }),
        ],
}
