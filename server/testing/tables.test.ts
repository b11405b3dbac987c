import { expect, test } from 'vitest'
import { testApp } from './shop.ts'
import { describeTables } from './tables.ts'

test('server/tables.sql shows the present tables: write it again with `npm run tables`', async () => {
  const { database } = await testApp()
  await expect(await describeTables(database)).toMatchFileSnapshot('../tables.sql')
})
