import { sql, type Transaction } from '../database/database.ts'
import { Refusal } from './refusal.ts'

// What a shop can upload in an hour. That is enough for more than a hundred ID checks.
const hourlyLimits = { files: 1000, bytes: 250 * 1024 * 1024 }

/** Counts an upload, and refuses it if the shop has reached its hourly limit. All shops share one disk, and none may fill it. */
export async function enforceUploadLimit(tx: Transaction, shop: string, byteCount: number) {
  await tx.run(
    sql`delete from upload_tally where shop_id = ${shop} and started_at < now() - interval '1 hour'`,
  )
  const { files, bytes, minutes } = await tx.one<Record<'files' | 'bytes' | 'minutes', number>>(sql`
    insert into upload_tally as tally (shop_id, started_at, files, bytes) values (${shop}, now(), 1, ${byteCount})
    on conflict (shop_id) do update set files = tally.files + 1, bytes = tally.bytes + excluded.bytes
    returning files, bytes, greatest(1, ceil(60 - extract(epoch from now() - started_at) / 60))::int as minutes`)
  if (files > hourlyLimits.files || bytes > hourlyLimits.bytes)
    throw new Refusal('too_many_uploads', { minutes })
}
