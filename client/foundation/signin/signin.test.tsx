/*
 * Operates the login and sign-up pages as a user would, by their labels and buttons, while a mock
 * server answers the requests. A test that needs a remembered user saves him before it opens the
 * page, because he decides what the login page asks for first. The results are read from the
 * screen, from the recorded requests, from the session store and from the last login on the
 * device.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SignInAnswer } from '../../../contract/users/users.ts'
import { type MockAnswers, mockServer, refusal } from '../../testing/server.ts'
import { useSession } from '../connection/session.ts'
import { switchLanguage } from '../text/translator.ts'
import { LoginPage } from './LoginPage.tsx'
import { readLastLogin, saveLastLogin } from './lastLogin.ts'
import { SignupPage } from './SignupPage.tsx'

const bilal = {
  id: 'bilal',
  name: 'Bilal Ahmed',
  phone: '03001234567',
  role: 'owner',
  has_pin: true,
  is_superuser: false,
} as const
const signedIn: SignInAnswer = {
  tokens: { access_token: 'access', refresh_token: 'refresh' },
  me: { user: bilal, shops: [], plan: { modules: null } },
}
/**
 * The `proof` that confirms a code must come back as `otp_token` in the sign-up request.
 */
const sendsCodes: MockAnswers = {
  'POST /auth/otp/send': { delivery: 'sent' },
  'POST /auth/otp/verify': { otp_token: 'proof' },
}

// The tests find fields and buttons by their English texts, so the language must be set before a
// page is rendered.
beforeEach(() => act(() => switchLanguage('en')))
// The session store outlives a rendered page. Without the logout, `isSignedIn` could already be
// true when the next test starts.
afterEach(() => useSession.getState().logout())

const open = (page: React.ReactNode) => render(<MemoryRouter>{page}</MemoryRouter>)
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } })
/**
 * Returns null if the page has no phone field, which is how the tests recognise the PIN view of a
 * remembered user.
 */
const phone = () => document.querySelector<HTMLInputElement>('input[type=tel]')
const typePhone = (value: string) => fireEvent.change(phone()!, { target: { value } })
const isSignedIn = () => useSession.getState().accessToken !== null

// A `number` of undefined means that there is no phone field at all, while an empty string means
// an empty field. The stored 03001234567 appears in the field without its leading zero, as
// 3001234567.
test.each([
  { last: 'unknown', asks: 'Login', number: '' },
  { last: 'a user without a PIN', user: { ...bilal, has_pin: false }, asks: 'Login', number: '3001234567' },
  { last: 'a user with a PIN', user: bilal, asks: 'Enter your PIN', number: undefined },
])('if the last user was $last, the login page shows "$asks"', ({ user, asks, number }) => {
  if (user) saveLastLogin({ user })
  open(<LoginPage />)
  // The text may occur more than once on the page, and `getByText` would throw in that case.
  expect(screen.getAllByText(asks).length).toBeGreaterThan(0)
  expect(phone()?.value).toBe(number)
  expect(screen.queryByText('Bilal Ahmed') !== null).toBe(number === undefined)
})

test('"Use another account" forgets the last user and empties the phone number', () => {
  saveLastLogin({ user: bilal })
  open(<LoginPage />)
  fireEvent.click(button('Use another account'))
  expect(readLastLogin()).toBeNull()
  expect(phone()?.value).toBe('')
  // The PIN can also be chosen without a remembered user, and then there is no account to switch
  // away from.
  fireEvent.click(button('PIN'))
  expect(screen.queryByText('Use another account')).toBeNull()
})

test('the PIN field accepts up to six Latin or Urdu digits, and is emptied after a wrong PIN', async () => {
  saveLastLogin({ user: bilal })
  let isPinCorrect = false
  const requests = mockServer({
    'POST /auth/pin-login': () => (isPinCorrect ? signedIn : refusal(401, 'bad_credentials')),
  })
  open(<LoginPage />)
  // The letter is dropped, which leaves three digits, too few to continue. Four are enough, as the
  // end of this test shows.
  type('PIN', '۱۲x۳')
  expect(button('Next').disabled).toBe(true)
  // The seventh digit is cut off, and the Urdu digits reach the server as the Latin 123456.
  type('PIN', '۱۲۳۴۵۶۷')
  fireEvent.click(button('Next'))
  await screen.findByText('English bad_credentials')
  expect(requests.at(-1)?.body).toEqual({ phone: '03001234567', pin: '123456' })
  expect(screen.getByLabelText<HTMLInputElement>('PIN').value).toBe('')

  // The mock answer is a function that reads this flag at each request, so the same server now
  // accepts the PIN.
  isPinCorrect = true
  // The keypad gives 1, 10, 1, 12, 123 and 1234. It starts from an empty field only because the
  // wrong PIN was removed.
  for (const key of ['1', '0', '⌫', '2', '3', '4']) fireEvent.click(button(key))
  fireEvent.click(button('Next'))
  await expect.poll(isSignedIn).toBe(true)
  expect(requests.at(-1)?.body).toMatchObject({ pin: '1234' })
})

test('if the server refuses a PIN on a new device, the login page asks for the password and shows the reason', async () => {
  mockServer({ 'POST /auth/pin-login': () => refusal(403, 'pin_elsewhere') })
  open(<LoginPage />)
  fireEvent.click(button('PIN'))
  typePhone('0300 1234567')
  type('PIN', '4711')
  fireEvent.click(button('Next'))
  await screen.findByText('English pin_elsewhere')
  // `getByLabelText` throws if the field is missing, so this line is a check of its own.
  screen.getByLabelText('Password')
})

test('an invalid phone number is not sent to the server', () => {
  const requests = mockServer()
  open(<LoginPage />)
  // This number has ten digits like 3001234567, but doesn't begin with the 3 of a mobile number.
  typePhone('4212345678')
  type('Password', 'secret1')
  fireEvent.click(button('Login'))
  screen.getByText('Enter a valid mobile number (03XXXXXXXXX)')
  expect(requests).toEqual([])
})

test('if the server requires a verified phone number, the sign-up continues with the code that it has sent', async () => {
  const requests = mockServer({
    ...sendsCodes,
    'POST /auth/signup': ({ body }) => (body.otp_token ? signedIn : refusal(422, 'otp_required')),
  })
  open(<SignupPage />)
  type('Shop name', 'Bilal Mobiles')
  type('Your name', 'Bilal Ahmed')
  typePhone('0300 1234567')
  type('Password', 'secret1')
  fireEvent.click(button('Create shop account'))

  // The inner `await` finishes before `type` is called, so the label is looked up only once the
  // code field has appeared.
  type('Code (6 digits)', await screen.findByText('Code (6 digits)').then(() => '12 34 56'))
  fireEvent.click(button('Confirm code'))
  await screen.findByText('Number confirmed')
  // Confirming the code only yields the proof. The account is created when the user presses the
  // button again.
  expect(isSignedIn()).toBe(false)

  fireEvent.click(button('Create shop account'))
  await expect.poll(isSignedIn).toBe(true)
  // `toEqual` compares the whole body: the empty city is sent as null, the phone number without
  // its space, and the locale follows the current language.
  expect(requests.at(-1)?.body).toEqual({
    shop_name: 'Bilal Mobiles',
    owner_name: 'Bilal Ahmed',
    city: null,
    phone: '03001234567',
    password: 'secret1',
    locale: 'en',
    otp_token: 'proof',
  })
  // These values come from the user in the server's answer, not from the form: `hasPin` is true
  // although the form never asked for a PIN.
  expect(readLastLogin()).toEqual({ phone: '03001234567', name: 'Bilal Ahmed', hasPin: true })
})

test('a sign-up needs a new code if the phone number changes or its confirmation has expired', async () => {
  let isCodeExpired = true
  const requests = mockServer({
    ...sendsCodes,
    'POST /auth/signup': ({ body }) =>
      !body.otp_token ? refusal(422, 'otp_required') : isCodeExpired ? refusal(422, 'code_over') : signedIn,
  })
  open(<SignupPage />)
  type('Shop name', 'Bilal Mobiles')
  type('Your name', 'Bilal Ahmed')
  type('Password', 'secret1')
  const codesTo = () => requests.flatMap(({ path, body }) => (path.endsWith('otp/send') ? body.phone : []))
  // `codes` is the number of codes sent since the start of the test, not in this round. Waiting
  // for it makes sure that the new code was requested before one is typed.
  const confirm = async (phone: string, codes: number) => {
    typePhone(phone)
    fireEvent.click(button('Create shop account'))
    await expect.poll(codesTo).toHaveLength(codes)
    type('Code (6 digits)', await screen.findByText('Code (6 digits)').then(() => '123456'))
    fireEvent.click(button('Confirm code'))
    await screen.findByText('Number confirmed')
  }
  await confirm('0300 1234567', 1)
  await confirm('0300 7654321', 2)
  // The number is the same as in the round before, so this time the expired confirmation calls for
  // the third code.
  await confirm('0300 7654321', 3)
  isCodeExpired = false
  // The proof of the third round is still valid for this number, so the sign-up succeeds without a
  // fourth code.
  fireEvent.click(button('Create shop account'))
  await expect.poll(isSignedIn).toBe(true)
  expect(codesTo()).toEqual(['03001234567', '03007654321', '03007654321'])
})

test('if no code can be sent, the user can ask the owner for a new password, but not twice in the same dialog', async () => {
  const requests = mockServer({
    'POST /auth/otp/send': { delivery: 'none' },
    'POST /auth/forgot': { to: 'owner' },
  })
  open(<LoginPage />)
  // The number is typed on the login page, and the dialog takes it over.
  typePhone('3001234567')
  fireEvent.click(button('Forgot password?'))
  fireEvent.click(button('Send code on WhatsApp'))
  fireEvent.click(await screen.findByRole('button', { name: 'Send request' }))
  await screen.findByText('Request sent to your shop owner. Ask them for the new password.')
  // The button stays visible after the request but is disabled, so a second click can't send
  // another one.
  expect(button('Send request').disabled).toBe(true)
  expect(requests.map(({ path }) => path.split('/auth/')[1])).toEqual(['otp/send', 'forgot'])

  // Closing the dialog discards its progress, so it starts again with an enabled button for the
  // code.
  fireEvent.click(button('Close'))
  fireEvent.click(button('Forgot password?'))
  expect(button('Send code on WhatsApp').disabled).toBe(false)
})

test('a mistyped phone number or an expired code can be replaced while the user resets his password', async () => {
  let isCodeExpired = true
  mockServer({
    ...sendsCodes,
    'POST /auth/otp/send': ({ body }) => ({ delivery: body.phone === '03001111111' ? 'unknown' : 'sent' }),
    'POST /auth/forgot': { to: 'none' },
    'POST /auth/reset-password': () => (isCodeExpired ? refusal(422, 'code_over') : signedIn),
  })
  open(<LoginPage />)
  fireEvent.click(button('Forgot password?'))
  typePhone('3001111111')
  fireEvent.click(button('Send code on WhatsApp'))
  await screen.findByText('This number is not registered.')
  typePhone('3002222222')
  // The message belongs to the number that was sent, so it must go as soon as the number is
  // edited.
  expect(screen.queryByText('This number is not registered.')).toBeNull()
  fireEvent.click(button('Send code on WhatsApp'))
  await screen.findByText('03002222222')
  // Once a code is sent, the test reaches the phone field again by closing and reopening the
  // dialog.
  fireEvent.click(button('Close'))
  fireEvent.click(button('Forgot password?'))
  typePhone('3001234567')
  fireEvent.click(button('Send code on WhatsApp'))
  await screen.findByText('03001234567')

  const choosePassword = async () => {
    type('Code (6 digits)', '123456')
    fireEvent.click(await screen.findByRole('button', { name: 'Confirm code' }))
    await screen.findByText('Number confirmed. Choose a new password.')
    type('New password', 'secret2')
    fireEvent.click(button('Set password and log in'))
  }
  // The code is confirmed, but the server refuses the new password with `code_over`, after which
  // the dialog offers to send another code.
  await choosePassword()
  fireEvent.click(await screen.findByRole('button', { name: 'Send the code again' }))
  // Sending the code again empties the field. Typing before that has happened would lose the new
  // code.
  await expect.poll(() => screen.getByLabelText<HTMLInputElement>('Code (6 digits)').value).toBe('')
  isCodeExpired = false
  await choosePassword()
  await expect.poll(isSignedIn).toBe(true)
})

test('resetting the password with a code signs the user in, and doesn’t change the remembered user', async () => {
  // The number is Bilal's, so the dialog needs no typing. Only the name differs from the server's
  // answer, and without a PIN the page opens with the password.
  saveLastLogin({ user: { ...bilal, name: 'Somebody else', has_pin: false } })
  mockServer({ ...sendsCodes, 'POST /auth/reset-password': signedIn })
  open(<LoginPage />)
  fireEvent.click(button('Forgot password?'))
  fireEvent.click(button('Send code on WhatsApp'))
  await screen.findByText('03001234567')
  type('Code (6 digits)', '123456')
  fireEvent.click(button('Confirm code'))
  await screen.findByText('Number confirmed. Choose a new password.')
  type('New password', 'secret2')
  fireEvent.click(button('Set password and log in'))
  await expect.poll(isSignedIn).toBe(true)
  // The answer names Bilal Ahmed, so a call of `saveLastLogin` during the reset would have
  // replaced this name.
  expect(readLastLogin()?.name).toBe('Somebody else')
})
