import { join } from 'node:path'
import multipart from '@fastify/multipart'
import Fastify, { type FastifyInstance } from 'fastify'
import { answerFailure, answerFailures } from './core/answers.ts'
import { packAnswers } from './core/compression.ts'
import type { Database } from './core/database.ts'
import { documentFonts } from './core/document-fonts.ts'
import { openFileStore } from './core/files.ts'
import { openGate } from './core/gate.ts'
import type { Settings } from './core/settings.ts'
import { accounts } from './money/accounts.ts'
import { dayClose } from './money/day-close.ts'
import { deleteCheck } from './money/delete-check.ts'
import { expenseCategories } from './money/expense-categories.ts'
import { expenses } from './money/expenses.ts'
import { khata } from './money/khata.ts'
import { lending } from './money/lending.ts'
import { openingBalances } from './money/opening-balances.ts'
import { payments } from './money/payments.ts'
import { receipts } from './money/receipt.ts'
import { reminders } from './money/reminders.ts'
import { parties } from './parties/parties.ts'
import { credentials } from './people/credentials.ts'
import { fingerprint } from './people/fingerprint.ts'
import { links } from './people/links.ts'
import { me } from './people/me.ts'
import { oneTimeCodes } from './people/one-time-codes.ts'
import { identify } from './people/sign-ins.ts'
import { signingIn } from './people/signing-in.ts'
import { staff } from './people/staff.ts'
import { dashboard } from './reports/dashboard.ts'
import { storedFiles } from './settings/files.ts'
import { messages } from './settings/messages.ts'
import { shopSettings } from './settings/shop.ts'
import { serveSite } from './site.ts'
import { barcodes } from './stock/barcodes.ts'
import { loadBuiltInCatalogue } from './stock/built-in-catalogue.ts'
import { catalogue } from './stock/catalogue.ts'

/** The whole server over an open database: every subject behind the one gate, and the client's files. */
export async function buildApp(database: Database, settings: Settings): Promise<FastifyInstance> {
  const server = Fastify({
    // Only the proxy in front is believed: a visitor can write whatever he likes into the same headers.
    trustProxy: settings.TRUST_PROXY && ((_address: string, hop: number) => hop === 0),
    bodyLimit: 2 * 1024 * 1024,
    logger: { level: 'warn' },
    // An address that can't be read never reaches the handlers below.
    frameworkErrors: answerFailure,
    return503OnClosing: false,
  })
  answerFailures(server)
  packAnswers(server)
  await serveSite(server)
  await server.register(multipart)
  await loadBuiltInCatalogue(database)
  const files = openFileStore(join(settings.DATA_DIR, 'files'))
  openGate(server, database, files, identify, [
    ...signingIn(settings),
    ...oneTimeCodes(settings),
    ...fingerprint(settings),
    ...credentials,
    ...links,
    ...me,
    ...staff,
    ...shopSettings(files),
    ...storedFiles(files),
    ...messages,
    ...documentFonts,
    ...parties,
    ...khata,
    ...openingBalances,
    ...payments,
    ...receipts,
    ...lending,
    ...reminders,
    ...accounts,
    ...expenses,
    ...expenseCategories,
    ...dayClose,
    ...deleteCheck,
    ...catalogue,
    ...barcodes,
    ...dashboard,
  ])
  return server
}
