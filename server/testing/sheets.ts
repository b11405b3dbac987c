import type { BulkOptions, BulkPreview } from '../../contract/bulk.ts'
import { createUploadForm, type TestShop } from './shop.ts'

export const csv = (...lines: string[]) => Buffer.from(lines.join('\r\n'))

/** Uploads a spreadsheet to a bulk route, such as `preview/people`. */
export async function uploadSheet(
  { owner }: Pick<TestShop, 'owner'>,
  path: string,
  bytes: Uint8Array,
  options: Partial<BulkOptions> = {},
  idempotencyKey?: string,
) {
  const [form, headers] = await createUploadForm(bytes, 'sheet.xlsx', { create_catalogue: true, ...options })
  return owner.post(`/bulk/${path}`, form, {
    ...headers,
    ...(idempotencyKey && { 'idempotency-key': idempotencyKey }),
  })
}
/** The status and the messages of each row in a preview. */
export const rowResults = ({ rows }: BulkPreview) =>
  rows.map(({ status, messages }) => [status, ...messages].join(' | '))
