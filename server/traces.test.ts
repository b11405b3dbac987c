import { expect, test } from 'vitest'
import { listEndpoints } from './app.ts'
import { openFileStore } from './core/files.ts'
import { testApp } from './testing/shop.ts'
import { traces } from './testing/traces.ts'

test('of every write it is written down what the owner sees of it', async () => {
  const { environment } = await testApp()
  const writes = listEndpoints(environment, openFileStore('')).flatMap(({ method, path }) =>
    method === 'GET' ? [] : `${method} ${path}`,
  )
  expect(Object.keys(traces).sort()).toEqual(writes.sort())
})
