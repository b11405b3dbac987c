import { expect, test } from 'vitest'
import { ItemPicker } from '../accessories/ItemPicker.tsx'
import { cachedAnswersKey, readFromLocalStorage } from '../foundation/connection/localStorage.ts'
import { cachePersister, queryCache } from '../foundation/connection/queryCache.ts'
import { ExpensesPage } from '../parties/expenses/ExpensesPage.tsx'
import { PartyPicker } from '../parties/PartyPicker.tsx'
import { DeviceForm } from '../stock/form/DeviceForm.tsx'
import { blankDeviceLine } from '../stock/form/line.ts'
import { openScreen } from '../testing/screen.tsx'
import { mockServer } from '../testing/server.ts'
import { SaleWizard } from './sale/SaleWizard.tsx'

test('if storage is full, cached data for entering sales, purchases, payments and expenses is dropped last', async () => {
  mockServer()
  const ignore = () => {}
  await openScreen(
    <>
      <SaleWizard />
      <PartyPicker label="party.name" value={null} onChange={ignore} />
      <DeviceForm initialLine={{ ...blankDeviceLine(), brand_id: 'brand' }} onSave={ignore} />
      <ItemPicker mode="buy" onPick={ignore} />
      <ExpensesPage />
    </>,
  )
  // Answers that aren't needed offline are stored last, the smallest of them first. So all paths after this one may be dropped if
  // storage is full.
  queryCache.setQueryData(['shop', 'smallest'], 0)
  cachePersister.save()
  const savedPaths = readFromLocalStorage<{ queries: { queryKey: string[] }[] }>(
    cachedAnswersKey,
  )!.queries.map((one) => one.queryKey[1])
  expect(savedPaths.slice(savedPaths.indexOf('smallest') + 1).sort()).toEqual([
    '/api/v1/ai/status',
    '/api/v1/expenses',
    '/api/v1/expenses/day-close/preview',
    '/api/v1/sales/held',
  ])
})
