/*
 * Submits a form with two invalid fields and follows their errors through focus, a change of
 * language and new values that come from the parent instead of from typing.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { switchLanguage } from '../text/translator.ts'
import { DateField, Form, TextField } from './index.ts'

test('a field shows its validation error in the user’s language until its value is valid', () => {
  const save = vi.fn()
  const form = (name: string, day: string) => (
    <Form onSubmit={save}>
      <TextField label="party.name" required value={name} onChange={() => {}} />
      <DateField label="common.date" max="2026-03-05" value={day} onChange={() => {}} />
      <button type="submit">Save</button>
    </Form>
  )
  switchLanguage('ur')
  const { rerender } = render(form('', '2026-03-06'))
  fireEvent.click(screen.getByText('Save'))
  expect(document.activeElement).toBe(screen.getByRole('textbox', { description: 'یہ خانہ بھریں' }))
  // The error is kept as a text key with its values, so it changes language without another
  // submit. 2026-03-06 is one day past the maximum, which the message shows as 05-03-2026.
  act(() => switchLanguage('en'))
  screen.getByText('Up to 05-03-2026 only')
  expect(save).not.toHaveBeenCalled()

  // The app fills in the fields itself, for example from the photo of an ID card. No input event clears the error then.
  rerender(form('Bilal', '2026-03-05'))
  expect(document.querySelector('[aria-invalid]')).toBeNull()
  fireEvent.click(screen.getByText('Save'))
  expect(save).toHaveBeenCalledOnce()
})
