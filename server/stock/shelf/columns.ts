import { toPaisa } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { daysInStock, type StockColumnKey } from '../../../contract/stock/lists.ts'
import { takesImei } from '../../../contract/stock/values.ts'
import { listViaJson, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { type Column, column } from '../../core/documents/content.ts'
import type { Paper } from '../../core/documents/paper.ts'
import type { Asker } from '../../core/http/requests.ts'
import { listInChunks } from '../../core/pagination.ts'
import { selectDevicesSql } from '../devices.ts'
import { latestFirstSql } from '../unit-sql.ts'
import {
  conditionWords,
  gradeText,
  idCheckWords,
  lockWords,
  memoryText,
  modelText,
  ptaText,
  simLockWords,
  simTypeText,
  unitStatusWords,
} from '../unit-words.ts'

/** Lists units for a paper, newest first. They include their cost: the paper hides it from those who may not see it. */
export const listUnitsForPaper = (tx: Transaction, { shop }: Asker, filter: Sql) =>
  listInChunks(
    tx,
    sql`select id from device where shop_id = ${shop} and ${filter} ${latestFirstSql}`,
    (ids) =>
      listViaJson<Device>(
        tx,
        selectDevicesSql(sql`select * from device where shop_id = ${shop} and id = any(${ids}::uuid[])`),
      ),
  )

export const costOf = ({ cost_price }: Device) => toPaisa(cost_price ?? 0)
export const askingPriceOf = ({ asking_price }: Device) =>
  asking_price === null ? null : toPaisa(asking_price)

export type ColumnKey = StockColumnKey | 'name'

/** The columns of the stock page, for papers. */
export const createUnitColumns = (paper: Paper): Record<ColumnKey, Column<Device>> => ({
  name: column('text', 'Device', 'ڈیوائس', modelText),
  storage: column('text', 'Memory', 'میموری', memoryText),
  colour: column('text', 'Colour', 'رنگ', (unit) => unit.colour_name),
  // Show the lock, or a locked phone would look normal in a price list.
  condition: column('text', 'Condition', 'حالت', ({ condition, lock_type }) =>
    lock_type
      ? [conditionWords[condition], lockWords[lock_type]].map(paper.localize).join(' · ')
      : conditionWords[condition],
  ),
  pta: column('text', 'PTA', 'پی ٹی اے', (unit) =>
    takesImei(unit) ? ptaText(paper, unit.pta_status) : null,
  ),
  sim_time: column('count', 'SIM time', 'سم ٹائم', (unit) => unit.sim_time_months),
  battery: column('percent', 'Battery', 'بیٹری', (unit) => unit.battery_health || null),
  cycles: column('count', 'Cycles', 'سائیکل', (unit) => unit.battery_cycles),
  region: column('code', 'Region', 'ریجن', (unit) => unit.region_code),
  sim: column('text', 'SIM', 'سم', (unit) => simTypeText(unit.sim_type)),
  simlock: column(
    'text',
    'SIM lock',
    'سم لاک',
    ({ sim_lock, sim_lock_carrier }) =>
      sim_lock && [paper.localize(simLockWords[sim_lock]), sim_lock_carrier].filter(Boolean).join(' · '),
  ),
  grade: column('text', 'Grade', 'گریڈ', (unit) => gradeText(unit.grade)),
  ram: column('code', 'RAM', 'ریم', (unit) => (unit.ram_gb ? `${unit.ram_gb} GB` : null)),
  imei: column('code', 'IMEI', 'IMEI', (unit) => unit.imei1),
  imei2: column('code', 'IMEI 2', 'IMEI 2', (unit) => unit.imei2),
  serial: column('code', 'Serial', 'سیریل', (unit) => unit.serial),
  barcode: column('code', 'Barcode', 'بارکوڈ', (unit) => unit.barcode),
  days: column('count', 'Days', 'دن', (unit) => daysInStock(unit, paper.printed.at)),
  source: column('text', 'Bought from', 'جس سے خریدا', (unit) => unit.source_party_name),
  shelf: column('text', 'Shelf', 'شیلف', (unit) => unit.location),
  reserved: column('text', 'Reserved', 'ریزرو', (unit) => unit.reserved_party_name),
  cost: column('money', 'Cost', 'قیمتِ خرید', costOf, { total: 'sum', secret: true }),
  asking: column('money', 'Asking', 'مانگی قیمت', askingPriceOf, { total: 'sum' }),
  status: column('text', 'Status', 'کہاں ہے', unitStatusWords),
  verification: column('text', 'ID check', 'شناختی کارڈ چیک', ({ verification_status: check }) =>
    check === 'not_required' ? null : idCheckWords[check],
  ),
})
