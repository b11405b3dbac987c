import { QueryClientProvider } from '@tanstack/react-query'
import { act, fireEvent, render, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { MemoryRouter, useLocation } from 'react-router'
import { expect } from 'vitest'
import type { Role } from '../../contract/users/users.ts'
import { queryCache } from '../foundation/connection/queryCache.ts'
import { historyStates } from '../foundation/historyState.ts'
import { signIn } from './server.ts'

/** Renders a screen for a signed-in user and waits until its data has loaded. */
export async function openScreen(screen: ReactNode, role: Role = 'owner', url = '/') {
  queryCache.clear()
  historyStates.clear()
  signIn({ role })
  const page = render(
    <QueryClientProvider client={queryCache}>
      <MemoryRouter initialEntries={[url]}>{screen}</MemoryRouter>
    </QueryClientProvider>,
  )
  await waitUntilSettled()
  return page
}

/** Shows the URL to which the screen has navigated. */
export function CurrentUrl() {
  const { pathname, search } = useLocation()
  return <output data-testid="address">{pathname + search}</output>
}

async function waitUntilSettled() {
  const countRequests = () => queryCache.isFetching() + queryCache.isMutating()
  do {
    await waitFor(() => expect(countRequests()).toBe(0))
    // Wait until the answer is rendered, because this may start another request.
    await act(() => new Promise((resolve) => setTimeout(resolve)))
  } while (countRequests())
}

export async function tap(element: HTMLElement) {
  await act(async () => void fireEvent.click(element))
  await waitUntilSettled()
}

/** Whether a button can't be used yet: it is disabled, or a tap only moves to a missing field. */
export const isDisabled = (button: HTMLElement) => button.matches(':disabled, [aria-disabled=true]')

export const typeText = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } })
