import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { z } from 'zod'
import { diskFullAtStartMessage, isDiskFull } from './disk.ts'

export const { version }: { version: string } = JSON.parse(
  readFileSync(new URL('../../package.json', import.meta.url), 'utf8'),
)

/** An error that prevents the start. Its message is shown without a stack trace. */
export class StartRefusal extends Error {}

/** Returns what to print when a start fails: a sentence if there is one, otherwise the whole error. */
export const describeStartFailure = (error: unknown): unknown =>
  error instanceof StartRefusal ? error.message : isDiskFull(error) ? diskFullAtStartMessage : error

const yesOrNo = z.enum(['yes', 'no']).transform((value) => value === 'yes')

const hostName = z.string().regex(/^[\w.-]+$/, 'must be a name such as shop.example, without https://')

// External services get personal data, so their URLs must use https. Plain http is allowed on this machine.
const isEncryptedOrLocal = (url: string) => /^(https:\/\/|http:\/\/(localhost|127\.0\.0\.1)[:/])/.test(url)

/** Whether the URL of a mail account contains the sender's e-mail address: after `from=`, or as the user name. */
function hasSenderAddress(url: string) {
  const parsedUrl = URL.parse(url)
  return /@|%40/.test(parsedUrl?.searchParams.get('from') ?? parsedUrl?.username ?? '')
}

const Settings = z.object({
  PORT: z.coerce.number().int().min(0).max(65535).default(4600),
  HOST: z.string().default('0.0.0.0'),
  DATA_DIR: z
    .string()
    .default('./data')
    .transform((folder) => resolve(folder)),
  /** The folder of the nightly backups. Default: beside the data folder. */
  BACKUP_DIR: z
    .string()
    .transform((folder) => resolve(folder))
    .optional(),
  /** Lets a new release change the data without copying it first, for example because there is no space for the copy. */
  UPDATE_WITHOUT_COPY: yesOrNo.default(false),
  DATABASE_URL: z.url({ protocol: /^postgres(ql)?$/ }).optional(),
  PUBLIC_URL: z
    .url({ protocol: /^https?$/ })
    .optional()
    // Keep only the origin: somebody may have copied the URL of a page.
    .transform((url) => url && new URL(url).origin),
  TRUST_PROXY: yesOrNo.default(false),
  /** Whether anybody can create a shop at `/signup`. */
  OPEN_SIGNUP: yesOrNo.default(true),
  /**
   * A WhatsApp or SMS gateway. The server posts `{"phone":"923001234567","text":"…"}` to this URL, with the token as
   * `Authorization: Bearer …`, and any 2xx answer means "sent". Without a gateway, one-time codes are neither required nor sent.
   */
  MESSAGE_GATEWAY_URL: z.url().refine(isEncryptedOrLocal, 'must begin with https://').optional(),
  MESSAGE_GATEWAY_TOKEN: z.string().optional(),
  /**
   * The account for sending the shops' e-mail: `smtps://user:password@host`, or `smtp://…` for STARTTLS. The sender is the user,
   * unless `?from=` names another address. If this variable isn't set, e-mails wait in the shop's list of messages.
   */
  SMTP_URL: z
    .url({ protocol: /^smtps?$/ })
    .refine(hasSenderAddress, 'must have an e-mail address as its user, or end in ?from=an@address')
    .optional(),
  /** The provider's WhatsApp number, shown on the website. */
  PROVIDER_WHATSAPP: z
    .string()
    .regex(/^\+?[\d -]{10,20}$/, 'must be a mobile number')
    .optional(),
  /** The names and addresses of the software's provider. They are shown on the screens and on the website. */
  VITE_PROVIDER_COMPANY: z.string().default('Veltora'),
  VITE_PROVIDER_PERSON: z.string().optional(),
  VITE_PROVIDER_TEL: z
    .string()
    .regex(/^\+\d{8,15}$/, 'must be + and digits, such as +923001234567')
    .optional(),
  VITE_PROVIDER_SITE: hostName.optional(),
  VITE_PROVIDER_REPAIR_SITE: hostName.optional(),
  /** When the website last changed, for its sitemap. */
  SITE_UPDATED: z.iso.date().default('2027-01-02'),
  /** The URL of the tax authority's service for bills. Shops can't change it, because their tokens are sent there. */
  FBR_URL: z
    .url()
    .refine(isEncryptedOrLocal, 'must begin with https://')
    .default('https://gw.fbr.gov.pk/di_data/v1/di')
    .transform((url) => url.replace(/\/+$/, '')),
  /** A chat-completions service for the assistant: its URL, its key if it needs one, and the model's name. */
  AI_URL: z.url().refine(isEncryptedOrLocal, 'must begin with https://').optional(),
  AI_KEY: z.string().optional(),
  AI_MODEL: z.string().optional(),
  /** Questions and photos per shop and day. 0 switches the assistant off. */
  AI_DAILY_LIMIT: z.coerce.number().int().min(0).default(200),
  /** Allows writes even if saved entries have a later time than the machine's clock. */
  TRUST_CLOCK: yesOrNo.default(false),
  /** For tests: throws an error if an answer doesn't match the contract. */
  CHECK_ANSWERS: yesOrNo.default(false),
})

const Environment = Settings.refine(({ AI_URL, AI_MODEL }) => !AI_URL || AI_MODEL, {
  path: ['AI_MODEL'],
  message: 'must name the model that the service at AI_URL is to use',
}).transform(({ BACKUP_DIR, ...settings }) => ({
  ...settings,
  BACKUP_DIR: BACKUP_DIR ?? `${settings.DATA_DIR}-backups`,
}))

/** The settings from environment variables. The defaults are right for a shop on one machine. */
export type Environment = z.output<typeof Environment>

export function readEnvironment(variables: Record<string, string | undefined>): Environment {
  // Treat an empty variable (`PUBLIC_URL= npm start`) as missing.
  const filledVariables = Object.fromEntries(Object.entries(variables).filter(([, value]) => value !== ''))
  const result = Environment.safeParse(filledVariables)
  if (result.success) return result.data
  const problems = result.error.issues.map((issue) => `  ${issue.path.join('.')}: ${issue.message}`)
  throw new StartRefusal(`These settings can't be used:\n${problems.join('\n')}`)
}
