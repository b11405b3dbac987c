import { act, screen } from '@testing-library/react'
import { Link, Route, Routes } from 'react-router'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { FbrSettings } from '../../../contract/trade/tax-authority.ts'
import { queryCache } from '../../foundation/connection/queryCache.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { FbrSettingsCard } from './FbrSettingsCard.tsx'

const goods = { sale_type: 'Goods', hs_code: '' }
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })

test('unsaved input of the FBR settings survives a refresh, and a saved token is never shown again', async () => {
  let saved: FbrSettings = {
    enabled: false,
    env: 'sandbox',
    token_set: false,
    ntn: '1',
    kinds: { phone: goods, device: goods, item: goods },
  }
  const requests = mockServer({
    'GET /fbr/settings': () => saved,
    'PUT /fbr/settings': () => {
      saved = { ...saved, token_set: true }
      return saved
    },
  })
  await openScreen(<FbrSettingsCard />)
  const token = screen.getByTestId<HTMLInputElement>('fbr-token')
  typeText(token, ' secret ')
  saved = { ...saved, env: 'production' }
  await act(() => queryCache.invalidateQueries())
  await screen.findByRole('button', { name: 'Production (live)', pressed: true })
  expect(button('Test with FBR (sandbox)').disabled).toBe(true)
  await tap(button('Save'))
  expect(requests.find(({ method }) => method === 'PUT')!.body).toMatchObject({
    env: 'production',
    token: 'secret',
  })
  await screen.findByRole('button', { name: 'Saved' })
  expect([token.value, button('Test with FBR (sandbox)').disabled]).toEqual(['', false])
})

test('saving the FBR settings from an outdated page keeps what another device has switched on', async () => {
  const kinds = { phone: goods, device: goods, item: goods }
  let saved: FbrSettings = { enabled: false, env: 'sandbox', token_set: true, ntn: '1', kinds }
  const requests = mockServer({ 'GET /fbr/settings': () => saved, 'PUT /fbr/settings': () => saved })
  await openScreen(<FbrSettingsCard />)
  saved = { ...saved, enabled: true, env: 'production' }
  typeText(screen.getAllByLabelText('HS code')[2]!, '8504.4090')
  await tap(button('Save'))
  await screen.findByRole('button', { name: 'Saved' })
  expect(requests.find(({ method }) => method === 'PUT')!.body).toEqual({
    enabled: true,
    env: 'production',
    kinds: { ...kinds, item: { ...goods, hs_code: '8504.4090' } },
  })
})

test('FBR settings that fail to load show an error with a retry button', async () => {
  mockServer({ 'GET /fbr/settings': refusal(403, 'forbidden') })
  await openScreen(<FbrSettingsCard />)
  expect((await screen.findByTestId('load-error')).querySelector('button')).toBeTruthy()
})

test('a link to the rejected bills scrolls to them, also if they are cached', async () => {
  const scrollIntoView = vi.fn()
  Object.assign(Element.prototype, { scrollIntoView })
  onTestFinished(() => void Reflect.deleteProperty(Element.prototype, 'scrollIntoView'))
  const kinds = { phone: goods, device: goods, item: goods }
  mockServer({
    'GET /fbr/settings': { enabled: true, env: 'production', token_set: true, ntn: '1', kinds },
    'GET /fbr/submissions': { counts: { sent: 0, pending: 0, rejected: 1 }, rows: [] },
  })
  await openScreen(
    <>
      <Link to="/">Home</Link>
      <Link to="/more/settings?card=fbr-status">Rejected bills</Link>
      <Routes>
        <Route path="/" />
        <Route path="/more/settings" element={<FbrSettingsCard />} />
      </Routes>
    </>,
  )
  for (const _visit of ['first', 'second']) {
    await tap(screen.getByText('Rejected bills'))
    expect(scrollIntoView.mock.contexts.at(-1)).toBe(screen.getByTestId('fbr-status'))
    await tap(screen.getByText('Home'))
  }
})
