import { expect, test } from 'vitest'
import { z } from 'zod'
import type { RouteContract } from '../../contract/answers.ts'
import { api } from '../../contract/api.ts'
import { exampleDays, startWorkedExample } from '../testing/worked-example.ts'

const acceptsQueryField = ({ query }: RouteContract, field: string) =>
  !!query && field in (z.toJSONSchema(query, { io: 'input', unrepresentable: 'any' }).properties ?? {})

/** Lists the URLs of all read routes that accept the query field, such as `date_from`. */
const listPaths = (field: string) =>
  Object.entries<RouteContract>(api)
    .filter(([name, address]) => /^GET \/(?!admin)/.test(name) && acceptsQueryField(address, field))
    .map(([name]) => name.slice('GET '.length))

const on = (from: string, to = from) => `date_from=${from}&date_to=${to}`

test('all reports reject an invalid period with an error message, and no period causes a server fault', {
  timeout: 120_000,
}, async () => {
  const { owner, people, secondDay } = await startWorkedExample()
  await secondDay()
  const cases: [field: string, query: string, statuses: number[]][] = [
    ['date_from', on(exampleDays[0], exampleDays[1]), [200]],
    ['date_from', on(exampleDays[1], exampleDays[0]), [422]],
    ['date_from', on('2025-02-30'), [422]],
    ['date_from', 'date_to=soon', [422]],
    ['date_from', `${on(exampleDays[0])}&date_from=${exampleDays[0]}`, [422]],
    ['date_from', on('0000-01-01'), [200, 422]],
    ['date_from', on('0001-01-01', '0099-01-01'), [200, 422]],
    ['date_from', on('1000-01-01'), [200, 422]],
    ['date_from', on('9999-12-31'), [200, 422]],
    ['date_from', on('2030-01-01', '2031-01-01'), [200, 422]],
    ['as_of', 'as_of=2025-13-01', [422]],
    ['as_of', 'as_of=0000-01-01', [200, 422]],
    ['as_of', 'as_of=0001-01-01', [200, 422]],
    ['as_of', 'as_of=9999-12-31', [200, 422]],
    ['preset', 'preset=soon', [422]],
  ]
  const wrong: string[] = []
  for (const [field, query, statuses] of cases)
    for (const pattern of listPaths(field)) {
      const path = pattern.replace(':user_id', owner.id).replace(':id', people.ali.id)
      const { status, body } = await owner.get(`${path}?${query}&account=sales&user_id=${owner.id}`)
      const hasMessage = status === 200 || (body.error?.message_en && body.error.message_ur)
      if (!statuses.includes(status) || !hasMessage) wrong.push(`${pattern}?${query}: ${status}`)
    }
  expect(wrong).toEqual([])
})

test('reports reject an unknown account, section or filter value with a translated error message', async () => {
  const { owner } = await startWorkedExample()
  const accounts = ['', 'cash', 'cash:', 'cash:soon', 'people', 'expense:', 'expense:%00', 'constructor']
  for (const path of [
    ...accounts.flatMap((key) => ['reports', 'exports'].map((at) => `/${at}/general-ledger?account=${key}`)),
    ...['nothing', 'cash,nothing', 'constructor', '%00'].map((key) => `/shop-audit/report?sections=${key}`),
    ...[
      'rankings?metric=x',
      'rankings?limit=-1',
      'products?group=x',
      'security?kind=x',
      'sales?user_id=x',
    ].map((asked) => `/shop-audit/${asked}`),
    '/reports/general-ledger?account=sales&limit=-1',
    '/reports/trends?days=0',
  ]) {
    const { status, body } = await owner.get(path)
    expect.soft([404, 422], path).toContain(status)
    expect.soft(body.error?.message_ur, path).toMatch(/\p{Script=Arabic}/u)
  }
})

test('reports show a salesman only the current day, except for the lists that he works with', async () => {
  const { shop, people, secondDay, thirdDay, fourthDay } = await startWorkedExample()
  const salesman = await shop.hire('salesman')
  for (const simulateDay of [secondDay, thirdDay, fourthDay]) await simulateDay()
  const pathsWithOtherDays: string[] = []
  for (const pattern of new Set([...listPaths('date_from'), ...listPaths('as_of')])) {
    const path = pattern.replace(':user_id', salesman.id).replace(':id', people.ali.id)
    const ask = async (query: string) =>
      JSON.stringify((await salesman.get(`${path}?${query}&format=csv&user_id=${shop.owner.id}`)).body)
    const today = await ask(`${on(exampleDays[3])}&as_of=${exampleDays[3]}`)
    const others = [
      await ask(`${on(exampleDays[0], exampleDays[2])}&as_of=${exampleDays[0]}`),
      await ask(`${on(exampleDays[3])}&as_of=${exampleDays[3]}&preset=all_time`),
    ]
    if (others.some((answer) => answer !== today)) pathsWithOtherDays.push(pattern)
  }
  expect(pathsWithOtherDays.sort()).toEqual([
    ...['/accessories/reports/movers', '/accessories/reports/profit', '/accessories/reports/suppliers'],
    ...['/exports/expenses', '/exports/parties/:id/ledger', '/exports/purchases', '/exports/sales'],
    ...['/invoices', '/repairs/labs/report', '/returns/report'],
  ])
})
