import { fireEvent } from '@testing-library/react'
import { expect, test } from 'vitest'
import { switchLanguage } from '../text/translator.ts'
import { translateFieldMessages } from './fieldMessages.ts'

test('a field tells in the language of the screen what it wants, and is free again with the next touch', () => {
  translateFieldMessages()
  document.body.innerHTML = '<form><input required><button>Save</button></form>'
  const field = document.querySelector('input')!
  switchLanguage('ur')
  expect(field.checkValidity()).toBe(false)
  expect(field.validationMessage).toBe('یہ خانہ بھریں')

  // Filled by the app, as from the photo of an ID card: no typing tells the browser so.
  field.value = 'Bilal'
  fireEvent.click(document.querySelector('button')!)
  expect(field.checkValidity()).toBe(true)
  switchLanguage('en')
})
