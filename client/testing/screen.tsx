import { QueryClientProvider } from '@tanstack/react-query'
import { act, fireEvent, render, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { MemoryRouter, useLocation } from 'react-router'
import { expect } from 'vitest'
import type { Role } from '../../contract/users/users.ts'
import { queryCache } from '../foundation/connection/queryCache.ts'
import { historyStates } from '../foundation/historyState.ts'
import { signIn } from './server.ts'

/** Draws a screen for a signed-in user and waits until its answers are there. */
export async function openScreen(screen: ReactNode, role: Role = 'owner', address = '/') {
  queryCache.clear()
  historyStates.clear()
  signIn({ role })
  const page = render(
    <QueryClientProvider client={queryCache}>
      <MemoryRouter initialEntries={[address]}>{screen}</MemoryRouter>
    </QueryClientProvider>,
  )
  await settled()
  return page
}

/** Shows where the screen has led. */
export function Address() {
  const { pathname, search } = useLocation()
  return <output data-testid="address">{pathname + search}</output>
}

async function settled() {
  const underWay = () => queryCache.isFetching() + queryCache.isMutating()
  do {
    await waitFor(() => expect(underWay()).toBe(0))
    // An answer may ask for more once it is drawn.
    await act(() => new Promise((drawn) => setTimeout(drawn)))
  } while (underWay())
}

export async function tap(element: HTMLElement) {
  await act(async () => void fireEvent.click(element))
  await settled()
}

/** A button that can't do its job yet: dead, or leading to what it still wants. */
export const isDisabled = (button: HTMLElement) => button.matches(':disabled, [aria-disabled=true]')

export const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } })
