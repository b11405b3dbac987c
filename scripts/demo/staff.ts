/*
 * Sets up the demo shop through the server's own API and returns its people as signed-in users.
 * The owner signs up first, then sets his PIN and the shop's settings, creates the staff and gets
 * a second shop. That branch needs a provider, whose account is the one thing saved directly in
 * the database. `signIn` keeps the tokens of one user in a closure that the request functions of
 * his `Colleague` share, so callers don't handle tokens themselves.
 */
import { randomInt } from 'node:crypto'
import type { FastifyInstance } from 'fastify'
import type { SettingsChanges } from '../../contract/settings/changes.ts'
import type { SignupRequest } from '../../contract/users/signing-in.ts'
import type { StaffRequest } from '../../contract/users/staff.ts'
import type { AuthTokens, Me, Role, SignInAnswer } from '../../contract/users/users.ts'
import { version } from '../../server/core/environment.ts'
import { saveProvider } from '../../server/users/providers.ts'
import { hashCredential } from '../../server/users/secrets.ts'

/** A user of the demo shop. Whatever he does is an ordinary request, as his screen would send it. */
export interface Colleague {
  name: string
  phone: string
  role: Role
  /**
   * `Answer` is only what the caller expects. Nothing here checks the response against it, and an
   * empty response gives undefined.
   */
  get: <Answer>(path: string) => Promise<Answer>
  post: <Answer>(path: string, body?: object) => Promise<Answer>
  put: <Answer>(path: string, body: object) => Promise<Answer>
  patch: <Answer>(path: string, body: object) => Promise<Answer>
}

export interface Staff {
  owner: Colleague
  manager: Colleague
  salesmen: Colleague[]
  technician: Colleague
  /** The second shop of the business, and the owner signed in to it. */
  branch: { id: string; owner: Colleague }
}

const settings: SettingsChanges = {
  name_ur: 'لاہوری موبائلز',
  tagline: 'New and used, with a guarantee',
  tagline_ur: 'نئے اور پرانے، گارنٹی کے ساتھ',
  address: 'Shop 14, ground floor, Hall Road',
  province: 'punjab',
  opening_hours: 'Mon to Sat, 11:00 to 22:00',
  owner_name: 'Bilal Butt',
  receipt_footer: 'Goods are changed within 3 days, with this receipt.',
  receipt_footer_ur: 'مال تین دن کے اندر اس رسید کے ساتھ بدلا جائے گا۔',
}

/**
 * The order matters: `createDemoShop` takes the users by position, as manager, two salesmen and
 * technician. A new person needs a change there, too.
 */
const staffRequests: Omit<StaffRequest, 'password' | 'pin'>[] = [
  { name: 'Kamran Sheikh', phone: '03912345602', role: 'manager' },
  { name: 'Hamza Ali', phone: '03912345603', role: 'salesman' },
  { name: 'Usman Ghani', phone: '03912345604', role: 'salesman' },
  { name: 'Ustad Rafaqat', phone: '03912345605', role: 'technician' },
]

/** Strangers may be able to reach a demo server, so every demo shop gets a new password and PIN. */
export const createCredentials = () => ({
  password: `hall-road-${randomInt(100_000, 1_000_000)}`,
  pin: String(randomInt(1000, 10_000)),
})
/**
 * `randomInt` leaves out its upper bound, so the password ends in six digits and the PIN has four.
 */
export type Credentials = ReturnType<typeof createCredentials>

/** Creates the shop as its owner does, with its settings and staff. */
export async function createDemoShop(app: FastifyInstance, credentials: Credentials): Promise<Staff> {
  const { password } = credentials
  const phone = '03912345601'
  const signup: SignupRequest = {
    shop_name: 'Lahori Mobiles',
    owner_name: 'Bilal Butt',
    city: 'Lahore',
    locale: 'ur',
    phone,
    password,
  }
  const owner = await signIn(app, '/auth/signup', signup)
  await owner.put('/me/pin', credentials)
  await owner.patch('/shops/current', settings)

  const colleagues: Colleague[] = []
  // One after another, because an account must exist before its login, and `colleagues` must keep
  // the order of `staffRequests`.
  for (const person of staffRequests) {
    await owner.post('/staff', { ...person, ...credentials })
    colleagues.push(await signIn(app, '/auth/login', { phone: person.phone, password }))
  }
  const [manager, hamza, usman, technician] = colleagues as [Colleague, Colleague, Colleague, Colleague]
  return {
    owner,
    manager,
    salesmen: [hamza, usman],
    technician,
    branch: await createBranch(app, owner, password),
  }
}

export const providerPhone = '03912345600'

/** Only a provider can create branches, so the demo has a provider, too. */
async function createBranch(app: FastifyInstance, owner: Colleague, password: string) {
  const account = {
    name: 'Veltora support',
    phone: providerPhone,
    password_hash: await hashCredential(password),
  }
  // The account must be saved before the login below. The database gets the hash, while the login
  // sends the password itself.
  await app.database.transaction((tx) => saveProvider(tx, account))
  const provider = await signIn(app, '/auth/login', { phone: providerPhone, password })
  const { active_shop_id } = await owner.get<Me>('/me')
  await provider.post(`/admin/shops/${active_shop_id}/branches`, {
    name: 'Lahori Mobiles Township',
    city: 'Lahore',
  })
  // Asked again, because the earlier answer is from before the branch existed. The new branch is
  // expected as the second shop.
  const { id } = (await owner.get<Me>('/me')).shops[1]!
  // This is a second session of the owner, whose requests name the branch. The first `owner` stays
  // in the main shop.
  return { id, owner: await signIn(app, '/auth/login', { phone: owner.phone, password }, id) }
}

// Tokens are renewed after this time, before they expire.
const tokenMinutes = 25

export async function signIn(
  app: FastifyInstance,
  path: string,
  body: object,
  shopId?: string,
): Promise<Colleague> {
  const sendRequest = async (method: 'GET' | 'POST' | 'PUT' | 'PATCH', url: string, requestBody?: object) => {
    const answer = await app.inject({
      method,
      url: `/api/v1${url}`,
      headers: { 'x-device-key': 'counter of the demo shop', 'x-release': version, ...headers },
      ...(requestBody && { payload: requestBody }),
    })
    if (answer.statusCode >= 400) throw new Error(`${method} ${url} was refused: ${answer.body}`)
    return answer.body ? answer.json() : undefined
  }
  // Reads `me`, so it can run only after the first answer has arrived. A `shopId` from the caller
  // wins over the user's active shop.
  const saveTokens = ({ access_token, refresh_token }: AuthTokens) => {
    headers = { authorization: `Bearer ${access_token}`, 'x-shop-id': shopId ?? me.active_shop_id ?? '' }
    refreshToken = refresh_token
    tokensValidUntil = Date.now() + tokenMinutes * 60_000
  }
  // These must be declared before the first request, which reads `headers`. It goes out without
  // authorization, because there are no tokens yet.
  let headers: Record<string, string> = {}
  let refreshToken = ''
  let tokensValidUntil = 0

  const { tokens, me }: SignInAnswer = await sendRequest('POST', path, body)
  saveTokens(tokens)
  const createRequestFunction =
    (method: 'GET' | 'POST' | 'PUT' | 'PATCH') => async (url: string, requestBody?: object) => {
      // With tokens saved at 12:00, the first request after 12:25 renews them before it is sent,
      // and the new refresh token replaces the old one.
      if (Date.now() > tokensValidUntil)
        saveTokens(await sendRequest('POST', '/auth/refresh', { refresh_token: refreshToken }))
      return sendRequest(method, url, requestBody)
    }
  const { name, phone, role } = me.user
  return {
    name,
    phone,
    role,
    get: createRequestFunction('GET'),
    post: createRequestFunction('POST'),
    put: createRequestFunction('PUT'),
    patch: createRequestFunction('PATCH'),
  }
}
