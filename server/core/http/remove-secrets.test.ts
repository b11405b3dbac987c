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
  { rule: 'is missing, or null where it may be', schema: Line, answer: line(), shown: hidden },
  {
    rule: 'is found in lists, maps and behind null',
    schema: strictObject({ rows: z.array(Line.nullable()), by: z.record(z.string(), Line) }),
    answer: { rows: [line(), null], by: { a: line() } },
    shown: { rows: [hidden, null], by: { a: hidden } },
  },
  {
    rule: 'stays one in a record that is made from its own',
    schema: Line.partial().extend({ no: z.string() }),
    answer: { ...line(), no: '1' },
    shown: { ...hidden, no: '1' },
  },
  {
    rule: 'of some records leaves the others alone',
    schema: z.array(Entry),
    answer: ['purchased', 'sold'].map((type) => ({ type, amount: 9 })),
    shown: [{ type: 'purchased' }, { type: 'sold', amount: 9 }],
  },
  {
    rule: 'is open to the one whom its record names',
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
