import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { Page } from 'playwright-core'
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader'

/** Saves what other screens would have saved. */
export const save = (page: Page, path: string, record: object) =>
  page.evaluate(
    async ([path, body]) => {
      const { accessToken, activeShopId } = JSON.parse(localStorage.getItem('veltora.auth') ?? '')
      const headers = {
        Authorization: `Bearer ${accessToken}`,
        'X-Shop-Id': activeShopId,
        'Content-Type': 'application/json',
      }
      return (await fetch(`/api/v1${path}`, { method: 'POST', headers, body })).json()
    },
    [path, JSON.stringify(record)] as const,
  )

export async function readCode(picture: Buffer) {
  const wasm = await readFile(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(wasm).buffer } })
  const [code] = await readBarcodes(new Uint8Array(picture), { formats: ['QRCode'] })
  return code?.text
}
