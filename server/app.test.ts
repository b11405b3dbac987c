import { expect, test } from 'vitest'
import { api } from '../contract/api.ts'
import { testApp } from './testing/shop.ts'

test('the server answers at every address that the contract promises to the screens', async () => {
  const { app } = await testApp()
  const unanswered = Object.keys(api).filter((address) => {
    const [method, path] = address.split(' ') as ['GET', string]
    return !app.hasRoute({ method, url: `/api/v1${path}` })
  })
  expect(unanswered).toEqual([])
})
