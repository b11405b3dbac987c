/*
 * Clicks one choice of each setting on the real page and store, then resets. The reset also leaves
 * the defaults for the next case, which expects the button to be disabled at first.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { appearanceDefaults, useAppearance } from '../../foundation/look/appearance.ts'
import { AppearancePage } from './AppearancePage.tsx'

test.each([
  ['Dark', { theme: 'dark' }],
  [/^Tiles/, { dashboardLayout: 'tiles' }],
  ['Navy', { palette: 'navy' }],
  ['Purple', { accent: 'violet' }],
  ['Extra large', { text: 'xl' }],
  ['Sharp', { corners: 'square' }],
  ['Manrope', { font: 'manrope' }],
])('%s changes only %j, and "Back to default" restores all defaults', (name, change) => {
  render(<AppearancePage />)
  const reset = screen.getByRole<HTMLButtonElement>('button', { name: 'Back to default' })
  expect(reset.disabled).toBe(true)
  // `pressed: false` ensures that the choice isn't the default already.
  fireEvent.click(screen.getByRole('button', { name, pressed: false }))
  // `toMatchObject` ignores the functions in the store.
  expect(useAppearance.getState()).toMatchObject({ ...appearanceDefaults, ...change })
  expect(screen.getByRole('button', { name }).ariaPressed).toBe('true')
  fireEvent.click(reset)
  expect(useAppearance.getState()).toMatchObject(appearanceDefaults)
})
