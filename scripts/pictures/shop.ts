/*
 * Runs the shop's server inside this process, on a temporary copy of the demo data, and signs in
 * as the owner. The browsers reach it at `address`, while `ask` calls the same app directly
 * without a network connection. Units added here and the sale in the video change only the copy,
 * so the cached data can be used again on the same day. The caller must call `close` at the end,
 * or the server keeps running and the folder remains.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { shopDay } from '../../contract/days.ts'
import { buildApp } from '../../server/app.ts'
import { sql } from '../../server/core/database/database.ts'
import { openDatabase } from '../../server/core/database/open-database.ts'
import { readEnvironment } from '../../server/core/environment.ts'

export type DemoShop = Awaited<ReturnType<typeof openDemoShop>>

/** Starts a server with a copy of the demo shop, and finds the records that the pictures show. */
export async function openDemoShop() {
  const { data, password } = await prepareDemoData()
  const folder = await mkdtemp(join(tmpdir(), 'veltora-pictures-'))
  await cp(data, folder, { recursive: true })
  const environment = readEnvironment({ DATA_DIR: folder, PUBLIC_URL: 'https://veltora.example' })
  const database = await openDatabase(environment)
  const app = await buildApp(database, environment)
  // Port 0 lets the system choose a free port, so this doesn't collide with a server that is
  // already running.
  const address = (await app.listen({ host: '127.0.0.1', port: 0 })).replace('127.0.0.1', 'localhost')

  const owner = { phone: '03912345601', password }
  // Empty for the login request. The same object is filled after it, so later calls of `ask` send
  // the token and the shop.
  const headers: Record<string, string> = {}
  // biome-ignore lint/suspicious/noExplicitAny: a missing field is visible in the picture
  async function ask(path: string, payload?: object): Promise<any> {
    const answer = await app.inject({
      method: payload ? 'POST' : 'GET',
      url: `/api/v1${path}`,
      headers,
      payload,
    })
    if (answer.statusCode >= 400) throw new Error(`${path}: ${answer.body}`)
    return String(answer.headers['content-type']).includes('json') ? answer.json() : answer.body
  }
  const { tokens, me } = await ask('/auth/login', owner)
  const shop = me.active_shop_id ?? me.shops[0].id
  Object.assign(headers, { authorization: `Bearer ${tokens.access_token}`, 'x-shop-id': shop })

  const readRow = <Row extends object>(query: ReturnType<typeof sql>) =>
    database.transaction(async (tx) => (await tx.find<Row>(query))!)
  const findCatalogueId = async (list: string, name: string) =>
    (await ask(`/catalogue/${list}`)).find((row: { name: string }) => row.name === name).id
  // Uses the first model that the search returns. The fields of `unit` come last, so they can
  // replace the defaults.
  const enterUnit = async (name: string, category: string, unit: object) => {
    const [model] = await ask(`/catalogue/models?q=${encodeURIComponent(name)}&category=${category}`)
    const modelFields = {
      category,
      brand_id: model.brand_id,
      model_id: model.id,
      storage_id: await findCatalogueId('storages', '256GB'),
      colour_id: await findCatalogueId('colours', 'Black'),
      condition: 'box_pack',
      pta_status: 'pta_approved',
    }
    return ask('/devices/opening-stock', { ...modelFields, ...unit })
  }
  const sales = await ask('/sales')
  const bill = sales.find(
    (sale: { lines: object[]; status: string; total: number }) =>
      sale.lines.length > 1 && sale.status === 'paid' && sale.total > 20_000,
  )
  const openRepairs = await ask('/repairs?open_only=true')
  // The fields are evaluated from top to bottom, so the new phone is already entered when `phones`
  // is requested. If no sold phone, unchecked phone, item, lab or borrower is found, the field is
  // undefined, and a scene that reads it fails.
  const records = {
    bill: await readRow<{ id: string; public_token: string }>(
      sql`select id, public_token from sale where id = ${bill.id}`,
    ),
    // The demo shop has no tablet, and the phone that is sold in the video may be out of stock. So add both.
    tablet: await enterUnit('iPad Air', 'tablet', {
      serial: 'DMPX4K7QL2',
      ram_gb: 8,
      cost_price: 152_000,
      asking_price: 168_000,
    }),
    phone: await enterUnit('Galaxy A56', 'phone', {
      imei1: '356938035643809',
      cost_price: 118_000,
      asking_price: 127_000,
    }),
    phones: await ask('/devices?sellable=true&category=phone'),
    soldPhone: (await ask('/devices?status=sold&conditions=used'))[0],
    uncheckedPhone: (await ask('/devices?verification=pending'))[0],
    item: (await ask('/accessories')).find((item: { low_stock: boolean }) => !item.low_stock),
    lab: (await ask('/repairs/labs'))[0],
    openRepairs,
    repair: await ask(
      `/repairs/${(openRepairs.find((repair: { at_lab: unknown }) => repair.at_lab) ?? openRepairs[0]).id}`,
    ),
    borrower: (await ask('/shop-audit/lending')).people.find((person: { open: number }) => person.open > 0),
  }

  // The order matters: the server stops before its database closes, and the folder is deleted when
  // neither uses it any more.
  async function close() {
    await app.close()
    await database.close()
    await rm(folder, { recursive: true })
  }
  return { address, owner, ask, records, close }
}

/** Returns the data of today's demo shop. Filling it takes minutes, so it is reused on the same day. */
async function prepareDemoData() {
  const folder = join('.cache/pictures', shopDay(new Date()))
  const [dataFolder, passwordFile] = [join(folder, 'data'), join(folder, 'password')]
  // The password file is written last, so it marks complete data. If filling was interrupted, the
  // file is missing and the next run starts again from an empty folder.
  if (!existsSync(passwordFile)) {
    console.log('Filling the demo shop …')
    await rm('.cache/pictures', { recursive: true, force: true })
    await mkdir(folder, { recursive: true })
    // Waits until the script has ended, and throws if it failed. It receives only `DATA_DIR`, so
    // other settings of this process don't reach it.
    const output = execFileSync(process.execPath, ['scripts/run.mjs', 'scripts/demo.ts'], {
      env: { DATA_DIR: dataFolder },
    })
    // Takes the word between `Password ` and a comma: `Password abc123,` gives `abc123`. Without a
    // match this throws, and no password file is left behind.
    await writeFile(passwordFile, /Password (\S+),/.exec(String(output))![1]!)
  }
  return { data: dataFolder, password: await readFile(passwordFile, 'utf8') }
}
