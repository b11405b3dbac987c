import { expect, test } from 'vitest'
import { z } from 'zod'
import { file, findSecretMark, listChildSchemas, schemaMarks } from './answers.ts'
import { api } from './api.ts'
import { writesWithoutSavedNotice } from './writes.ts'

const soundsSecret = /cost|profit|margin|cogs|stock_value|payable_after/

/** Lists the fields of an answer whose names sound like cost or profit, but which aren't marked as secret or public. */
function listUnmarked(schema: z.core.$ZodType, path: string): string[] {
  if (!(schema instanceof z.ZodObject))
    return listChildSchemas(schema).flatMap((part) => listUnmarked(part, path))
  return Object.entries(schema.shape).flatMap(([name, field]) => {
    if (findSecretMark(field) || schemaMarks.get(field)?.publicReason) return []
    return soundsSecret.test(name) ? [`${path} ${name}`] : listUnmarked(field, `${path} ${name}`)
  })
}

test('every cost or profit field in an API answer says who may see it', () => {
  const unmarked = Object.entries(api).flatMap(([name, route]) =>
    'answer' in route && route.answer !== file ? listUnmarked(route.answer, `${name}:`) : [],
  )
  expect(unmarked).toEqual([])
})

test('an unmarked cost field is found in nested lists and objects', () => {
  const answer = z.array(z.object({ lines: z.array(z.object({ unit_cost: z.number() }).nullable()) }))
  expect(listUnmarked(answer, 'bill')).toEqual(['bill lines unit_cost'])
})

test.each([
  { endings: 'preview|count|test', listed: writesWithoutSavedNotice.readOnly },
  { endings: 'void|undo|delete|reverse', listed: writesWithoutSavedNotice.deletions },
])('a POST route that ends in $endings is never announced as "saved"', ({ endings, listed }) => {
  const posts = Object.keys(api).filter((route) => new RegExp(`^POST .*/(${endings})$`).test(route))
  expect(posts.filter((route) => !(listed as string[]).includes(route))).toEqual([])
})
