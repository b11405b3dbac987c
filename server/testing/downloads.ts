import { expect } from 'vitest'
import { type TestShop, testApp } from './shop.ts'

export async function download(shop: TestShop, path: string): Promise<Buffer> {
  const { app } = await testApp()
  const headers = { authorization: `Bearer ${shop.owner.token}`, 'x-shop-id': shop.id }
  const answer = await app.inject({ url: `/api/v1${path}`, headers })
  expect(answer.statusCode, answer.body.slice(0, 300)).toBe(200)
  return answer.rawPayload
}
