import { screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { PartyUnitRow } from '../../../contract/reports/parties.ts'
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
  phone('d', 'old', '2024-01-01', { returned_at: '2024-01-02' }),
  phone('e', 'bought', '2024-01-01', {
    role: 'bought_from',
    label: 'Oppo F19',
    agreed: undefined,
    remaining: undefined,
  }),
]

test('money for a group pays the oldest bill first, and nothing on a phone that came back', () => {
  expect(phoneTotals(rows)).toMatchObject({ sold: 4, get: 15_000, bought: 1, give: 0 })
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
    'GET /parties/:id/units': { rows, receivable: 15_000, payable: null, other: null },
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
  await tap(screen.getByRole('button', { name: /Oppo F19 × 1/ }))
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
