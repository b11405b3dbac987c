import { join } from 'node:path'
import multipart from '@fastify/multipart'
import Fastify, { type FastifyInstance } from 'fastify'
import { shopDay } from '../contract/days.ts'
import { openFirstAccounts } from './books/cash-accounts.ts'
import { packAnswers } from './core/compression.ts'
import type { Database } from './core/database.ts'
import { documentFonts, openDocuments } from './core/documents.ts'
import { openFileStore } from './core/files.ts'
import { answerFailure, answerFailures, openGate } from './core/gate.ts'
import type { Settings } from './core/settings.ts'
import { accounts } from './money/accounts.ts'
import { dayClose } from './money/day-close.ts'
import { deleteCheck } from './money/delete-check.ts'
import { expenses } from './money/expenses.ts'
import { moneyExports } from './money/exports.ts'
import { lending } from './money/lending.ts'
import { payments } from './money/payments.ts'
import { receipts } from './money/receipt.ts'
import { reminders } from './money/reminders.ts'
import { khata } from './parties/khata.ts'
import { parties } from './parties/parties.ts'
import { shopStarts } from './people/businesses.ts'
import { codes } from './people/codes.ts'
import { credentials } from './people/credentials.ts'
import { fingerprint } from './people/fingerprint.ts'
import { links } from './people/links.ts'
import { me } from './people/me.ts'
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

shopStarts.push((tx, shop) => openFirstAccounts(tx, shop, shopDay(new Date())))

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
  const writePage = openDocuments(files)
  openGate(server, database, identify, [
    ...signingIn(settings),
    ...codes(settings),
    ...fingerprint(settings),
    ...credentials,
    ...links,
    ...me,
    ...staff,
    ...shopSettings(files),
    ...storedFiles(files),
    ...messages,
    ...parties,
    ...khata,
    ...payments,
    ...lending,
    ...reminders,
    ...accounts,
    ...expenses,
    ...dayClose,
    ...deleteCheck,
    ...dashboard,
    ...barcodes([]),
    ...catalogue,
    ...receipts(writePage),
    ...moneyExports(writePage),
    ...documentFonts,
  ])
  return server
}
