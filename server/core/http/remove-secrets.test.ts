import { expect, test } from 'vitest'
import { z } from 'zod'
import { money, revealSecretsIf, secret, strictObject } from '../../../contract/answers.ts'
import { createSecretRemover } from './remove-secrets.ts'

const Line = strictObject({ price: money, cost: secret(money), profit: secret(money.nullable()) })
const line = () => ({ price: 500, cost: 0, profit: 500 })
const hidden = { price: 500, profit: null }
const Entry = strictObject({ type: z.string(), amount: secret(money, ({ type }) => type === 'purchased') })
const Bill = revealSecretsIf(
  strictObject({ by: z.string(), lines: z.array(Line) }),
  ({ by }, userId) => by === userId,
)

test.each([
  { rule: 'is removed, or null if it is nullable', schema: Line, answer: line(), shown: hidden },
  {
    rule: 'is also hidden in lists and maps',
    schema: strictObject({ rows: z.array(Line.nullable()), by: z.record(z.string(), Line) }),
    answer: { rows: [line(), null], by: { a: line() } },
    shown: { rows: [hidden, null], by: { a: hidden } },
  },
  {
    rule: 'stays secret in a derived schema',
    schema: Line.partial().extend({ no: z.string() }),
    answer: { ...line(), no: '1' },
    shown: { ...hidden, no: '1' },
  },
  {
    rule: 'is hidden only if its condition is met',
    schema: z.array(Entry),
    answer: ['purchased', 'sold'].map((type) => ({ type, amount: 9 })),
    shown: [{ type: 'purchased' }, { type: 'sold', amount: 9 }],
  },
  {
    rule: 'is shown only to the record’s author',
    schema: z.array(Bill),
    answer: ['me', 'other'].map((by) => ({ by, lines: [line()] })),
    shown: [
      { by: 'me', lines: [line()] },
      { by: 'other', lines: [hidden] },
    ],
  },
])('a secret field $rule', ({ schema, answer, shown }) => {
  expect(createSecretRemover(schema)?.(answer, 'me')).toEqual(shown)
})
