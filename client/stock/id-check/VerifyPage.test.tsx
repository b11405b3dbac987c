import { act, cleanup, fireEvent, screen } from '@testing-library/react'
import { Route, Routes } from 'react-router'
import { expect, test } from 'vitest'
import { AiStatus } from '../../../contract/documents.ts'
import { Device } from '../../../contract/stock/devices.ts'
import { SavedVerification, type VerificationResult } from '../../../contract/stock/id-check.ts'
import { aRecord } from '../../testing/blank.ts'
import { mockPictures } from '../../testing/pictures.ts'
import { aParty } from '../../testing/records.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { dropConnection, type MockAnswers, mockServer, refusal } from '../../testing/server.ts'
import { VerifyPage } from './VerifyPage.tsx'

const unit = aRecord(Device, {
  id: 'a15',
  status: 'in_stock',
  verification_status: 'pending',
  pta_status: 'jv',
})
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })

async function open(answers: MockAnswers, role: 'owner' | 'salesman' = 'owner', query = '') {
  const requests = mockServer({
    'GET /devices/:id': unit,
    'GET /devices/:id/verification': refusal(404, 'not_found'),
    ...answers,
  })
  await openScreen(
    <Routes>
      <Route path="/:id" element={<VerifyPage />} />
    </Routes>,
    role,
    `/a15${query}`,
  )
  return requests
}

test('an ID check that fails to load shows the error instead of an empty form', async () => {
  await open({ 'GET /devices/:id/verification': refusal(409, 'busy') })
  await screen.findByText('English busy')
  expect(screen.queryByRole('button', { name: 'Save' })).toBeNull()
})

test('saving an ID check keeps its saved fields, and adds the seller’s CNIC and the phone’s PTA status', async () => {
  const requests = await open(
    {
      'GET /devices/:id/verification': aRecord(SavedVerification, {
        seller_party_id: 'kashif',
        egadget_ref: 'EG-1',
      }),
      'GET /parties/:id': aParty({ cnic: '35202-1234567-1' }),
    },
    'salesman',
  )
  await screen.findByDisplayValue('35202-1234567-1')
  expect(screen.queryByRole('button', { name: 'Owner override' })).toBeNull()
  await tap(screen.getByLabelText('PTA checked (SMS 8484)'))
  await tap(button('Save'))
  expect(requests.find(({ method }) => method === 'PUT')!.body).toMatchObject({
    seller_party_id: 'kashif',
    cnic_no: '35202-1234567-1',
    egadget_ref: 'EG-1',
    pta_result: 'jv',
  })
})

const unreadCard = {
  cnic: null,
  name: null,
  father_name: null,
  gender: null,
  dob: null,
  issue: null,
  expiry: null,
}

test('an ID check can’t be saved while the card photo is being read, and then includes the photo and CNIC number', async () => {
  mockPictures()
  let finishReading = () => {}
  const requests = await open({
    'GET /ai/status': aRecord(AiStatus, { configured: true }),
    'POST /files': { path: 'card.jpg' },
    'POST /ai/read-photo': () =>
      new Promise((resolve) => {
        finishReading = () => resolve({ ...unreadCard, cnic: '35202-1234567-1' })
      }),
  })
  const photo = new File(['x'], 'card.jpg')
  await act(
    async () => void fireEvent.change(screen.getByTestId('cnic-photo'), { target: { files: [photo] } }),
  )
  expect(screen.queryByRole('button', { name: 'Save' })).toBeNull()
  await act(async () => finishReading())
  await tap(await screen.findByRole('button', { name: 'Save' }))
  expect(requests.find(({ method }) => method === 'PUT')!.body).toMatchObject({
    cnic_no: '35202-1234567-1',
    cnic_front_path: 'card.jpg',
  })
})

test('photos of an unsaved ID check survive a page reload, and their draft is deleted after saving', async () => {
  mockPictures()
  const reload = async () => {
    cleanup()
    const requests = await open({ 'POST /files': { path: 'card.jpg' } })
    await screen.findByTestId('signature-pad')
    return requests
  }
  await reload()
  const photo = new File(['x'], 'card.jpg')
  await act(
    async () =>
      void fireEvent.change(screen.getByTestId('photo-verify.cnicFront'), { target: { files: [photo] } }),
  )
  await screen.findByTestId('photo-stored')
  const requests = await reload()
  screen.getByTestId('photo-stored')
  await tap(button('Save'))
  await screen.findByText('Verification saved')
  expect(requests.find(({ method }) => method === 'PUT')!.body.cnic_front_path).toBe('card.jpg')
  await reload()
  expect(screen.queryByTestId('photo-stored')).toBeNull()
})

test.each<[VerificationResult['result'], RegExp, boolean]>([
  ['pending', /can be sold/, true],
  ['flagged', /Do not sell it/, false],
])(
  'after overriding a %s ID check with a reason, the owner sees whether the phone can be sold',
  async (result, outcome, maySell) => {
    await open({
      'POST /devices/:id/verification/override': { result, missing: [], override_reason: 'Known' },
    })
    await tap(await screen.findByRole('button', { name: 'Owner override' }))
    typeText(screen.getByLabelText('Reason for override'), ' four ')
    expect(button('Confirm').disabled).toBe(true)
    typeText(screen.getByLabelText('Reason for override'), 'Known')
    await tap(button('Confirm'))
    screen.getByText(outcome)
    expect(Boolean(screen.queryByText('Sell this phone now'))).toBe(maySell)
  },
)

test.each<Partial<Device>>([
  { status: 'sold' },
  { status: 'in_repair' },
  { lock_checks: { activation: 'not_cleared' } },
])('a cleared ID check doesn’t say that a phone with %j can be sold', async (changes) => {
  await open({
    'GET /devices/:id': { ...unit, ...changes },
    'PUT /devices/:id/verification': { result: 'clear', missing: [], override_reason: null },
  })
  await tap(await screen.findByRole('button', { name: 'Save' }))
  await screen.findByText('Verification saved')
  expect(screen.queryByText(/can be sold/)).toBeNull()
})

const choosePhoto = (photo: string, name: string) =>
  act(
    async () =>
      void fireEvent.change(screen.getByTestId(`photo-verify.${photo}`), {
        target: { files: [new File(['x'], name)] },
      }),
  )

async function sign() {
  const pad = await screen.findByTestId('signature-pad')
  pad.setPointerCapture = () => {}
  fireEvent.pointerDown(pad)
  fireEvent.pointerUp(pad)
}

test('saving an ID check also uploads a signature that was just drawn', async () => {
  mockPictures()
  const requests = await open({ 'POST /files': { path: 'signature.png' } })
  await sign()
  await tap(button('Save'))
  expect(requests.find(({ method }) => method === 'PUT')!.body).toMatchObject({
    declaration_path: 'signature.png',
    declaration_signed: true,
  })
})

test('a photo that fails to upload shows an error, can be chosen again, and doesn’t block saving the ID check', async () => {
  mockPictures()
  let answer = (): { path: string } => ({ path: 'face.jpg' })
  const requests = await open({ 'POST /files': () => answer() })
  await screen.findByTestId('signature-pad')
  await choosePhoto('sellerPhoto', 'face.jpg')
  answer = dropConnection
  await choosePhoto('cnicBack', 'back.jpg')
  await screen.findByText(/No internet connection/)
  answer = () => ({ path: 'back.jpg' })
  await choosePhoto('cnicBack', 'back.jpg')
  await choosePhoto('cnicFront', 'half.jpg')
  await screen.findByText(/can’t be read/)
  await tap(await screen.findByRole('button', { name: 'Save' }))
  expect(requests.find(({ method }) => method === 'PUT')!.body).toMatchObject({
    seller_photo_path: 'face.jpg',
    cnic_back_path: 'back.jpg',
    cnic_front_path: null,
  })
})

test('if another user has saved the same ID check, the form shows the conflict and keeps unsaved input', async () => {
  let check_token = 'first'
  const requests = await open({
    'GET /devices/:id/verification': () => aRecord(SavedVerification, { check_token }),
    'PUT /devices/:id/verification': refusal(409, 'preview_stale'),
  })
  typeText(await screen.findByLabelText('Physical condition notes'), 'Scratched')
  check_token = 'of another'
  await tap(button('Save'))
  await screen.findByText('English preview_stale')
  await tap(button('Save'))
  const sent = requests.filter(({ method }) => method === 'PUT').map(({ body }) => body)
  expect(sent).toMatchObject([
    { physical_notes: 'Scratched', check_token: 'first' },
    { physical_notes: 'Scratched', check_token: 'of another' },
  ])
})

test('after an override, the ID check is saved with the new state token and the notes entered before', async () => {
  let isOverridden = false
  const requests = await open({
    'GET /devices/:id/verification': () =>
      isOverridden ? aRecord(SavedVerification, { check_token: 'let pass' }) : refusal(404, 'not_found'),
    'POST /devices/:id/verification/override': () => {
      isOverridden = true
      return { result: 'pending', missing: [], override_reason: 'I know him' }
    },
  })
  typeText(await screen.findByLabelText('Physical condition notes'), 'Scratched')
  await tap(button('Owner override'))
  typeText(screen.getByLabelText('Reason for override'), 'I know him')
  await tap(button('Confirm'))
  await tap(await screen.findByRole('button', { name: 'Change something' }))
  await tap(button('Save'))
  expect(requests.find(({ method }) => method === 'PUT')!.body).toMatchObject({
    check_token: 'let pass',
    physical_notes: 'Scratched',
  })
})

test('the ID check of an earlier seller shows his documents, but can’t be edited', async () => {
  mockPictures()
  const seller = { name: 'Kashif', phone: null, cnic: '35202-1234567-1' }
  const check = aRecord(SavedVerification, {
    ...{ is_past: true, seller, bought_in: 'Township' },
    cnic_front_path: 'card.jpg',
  })
  const requests = await open({ 'GET /devices/:id/verification': check }, 'salesman', '?at=4')
  await screen.findByText('Kashif')
  screen.getByText(/Township/)
  await screen.findByRole('img', { name: 'CNIC front' })
  expect(screen.queryByRole('button', { name: 'Save' })).toBeNull()
  expect(requests.find(({ address }) => address === 'GET /devices/:id/verification')!.query.at).toBe('4')
})
