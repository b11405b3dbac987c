import { expect, test } from 'vitest'
import { setOnline } from './online.ts'

test('pulling the page down reloads it only with internet', () => {
  const readStyle = () => document.body.style.overscrollBehaviorY
  setOnline(false)
  expect(readStyle()).toBe('contain')
  setOnline(true)
  expect(readStyle()).toBe('')
})
