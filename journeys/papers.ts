import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { Page } from 'playwright-core'
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader'

export const saveByApi = (page: Page, path: string, record: object, method = 'POST') =>
  page.evaluate(
    async ([path, body, method]) => {
      const { accessToken, activeShopId } = JSON.parse(localStorage.getItem('veltora.auth') ?? '')
      const headers = {
        Authorization: `Bearer ${accessToken}`,
        'X-Shop-Id': activeShopId,
        'Content-Type': 'application/json',
      }
      const text = await (await fetch(`/api/v1${path}`, { method, headers, body })).text()
      return text && JSON.parse(text)
    },
    [path, JSON.stringify(record), method] as const,
  )

export async function readQrCode(picture: Buffer) {
  const wasm = await readFile(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(wasm).buffer } })
  const [code] = await readBarcodes(new Uint8Array(picture), { formats: ['QRCode'] })
  return code?.text
}
