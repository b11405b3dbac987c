import { screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { PartyModel, PartyUnitRow } from '../../../contract/reports/parties.ts'
import { aRecord } from '../../testing/blank.ts'
import { aParty } from '../../testing/records.ts'
import { openScreen, tap } from '../../testing/screen.tsx'
import { serve } from '../../testing/server.ts'
import { PartyJourneySection } from '../journey/PartyJourneySection.tsx'
import { mergeTargets } from '../payments/billTargets.ts'
import { PartyPhonesSection } from './PartyPhonesSection.tsx'
import { openRows, phoneTotals, targetsOf } from './phones.ts'

const phone = (device_id: string, doc_id: string, date: string, more: Partial<PartyUnitRow> = {}) =>
  aRecord(PartyUnitRow, {
    role: 'sold_to',
    label: 'Oppo A57',
    brand_id: 'oppo',
    model_id: 'a57',
    id: device_id,
    device_id,
    doc_id,
    date,
    agreed: 9_000,
    remaining: 5_000,
    ...more,
  })
const rows = [
  phone('a', 'march', '2025-03-01'),
  phone('b', 'january', '2025-01-15'),
  phone('c', 'january', '2025-01-15'),
  phone('d', 'january', '2025-01-15', { returned_at: '2025-01-16' }),
]
const ofOppo = { brand_id: 'oppo', brand_name: 'Oppo' }
const models = [
  aRecord(PartyModel, {
    ...ofOppo,
    role: 'sold_to',
    model_id: 'a57',
    model_name: 'A57',
    count: 4,
    returned: 1,
  }),
  aRecord(PartyModel, {
    ...ofOppo,
    role: 'bought_from',
    model_id: 'f19',
    model_name: 'F19',
    count: 1,
    agreed: undefined,
  }),
]
const bought = phone('e', 'bought', '2024-01-01', {
  ...{ role: 'bought_from', label: 'Oppo F19', model_id: 'f19', agreed: undefined, remaining: undefined },
})

test('money for a group pays the oldest bill first, and nothing on a phone that came back', () => {
  expect(phoneTotals({ rows, models })).toMatchObject({
    sold: { count: 4, open: 15_000 },
    bought: { count: 1, open: 0 },
  })
  expect(mergeTargets(targetsOf(openRows(rows, 'sold_to'), rows))).toMatchObject([
    { document_id: 'january', remaining: 10_000 },
    { document_id: 'march', remaining: 5_000 },
  ])
})

test('money for one phone of a shared bill names that phone', () => {
  expect(targetsOf([rows[1]!], rows)).toMatchObject([{ document_id: 'january', device_id: 'b' }])
})

test('a salesman receives money, but sees no buying figures and asks for no journey', async () => {
  const requests = serve({
    'GET /parties/:id/units': { rows, models, receivable: 15_000, payable: null, other: null },
    'GET /parties/:id/units/settled': ({ query }) => (query.model_id === 'f19' ? [bought] : []),
  })
  const ali = aParty()
  await openScreen(
    <>
      <PartyJourneySection party={ali} />
      <PartyPhonesSection party={ali} />
    </>,
    'salesman',
  )
  // The only brand is open by itself.
  screen.getByRole('button', { name: /Receive money.* 15,000/ })
  await tap(screen.getByRole('button', { name: /F19 × 1/ }))
  screen.getByText('Buying figures are for the owner and manager.')
  expect(screen.queryByText('Settled')).toBeNull()
  expect(screen.queryByRole('button', { name: /Pay/ })).toBeNull()
  expect(JSON.stringify(requests)).not.toContain('journey')
})

test('the file of a journey is called after the person', async () => {
  const saved = vi.fn<(name: string) => void>()
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    saved(this.download)
  })
  URL.createObjectURL = () => 'blob:file'
  serve({})
  await openScreen(<PartyJourneySection party={aParty({ name: 'Ali' })} />, 'owner')
  await tap(screen.getByRole('button', { name: 'Download' }))
  await tap(screen.getByText('Excel'))
  await vi.waitFor(() => expect(saved).toHaveBeenCalledWith('journey-Ali.xlsx'))
})
