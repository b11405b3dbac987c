/*
 * Checks which rows of a long list are in the document on load, after a scroll and after a
 * reorder. Mocks stand in for layout: each row is 72 pixels high, so a scroll position divided by
 * 72 gives a row index.
 */
import { act, render, screen } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { expect, test, vi } from 'vitest'
import { VirtualRows } from './index.ts'

test('a list of 10,000 rows renders only the rows near the visible part, even after scrolling', async () => {
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(72)
  // The top moves up as scrollY grows, so their sum, the list's position on the page, stays 0. The
  // height of 0 makes the row measurement fall back to offsetHeight.
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(
    () => new DOMRect(0, -window.scrollY),
  )
  const people = Array.from({ length: 10_000 }, (_, i) => `Ali ${i}`)
  render(
    <MemoryRouter>
      <VirtualRows rows={people} keyOf={(name) => name}>
        {(name) => name}
      </VirtualRows>
    </MemoryRouter>,
  )
  expect(screen.getByText('Ali 0')).toBeTruthy()
  expect(screen.getAllByText(/^Ali/).length).toBeLessThan(50)

  await act(async () => {
    // 360,000 / 72 = 5,000, so Ali 5000 is the first visible row.
    vi.stubGlobal('scrollY', 360_000)
    window.dispatchEvent(new Event('scroll'))
  })
  expect(screen.queryByText('Ali 0')).toBeNull()
  expect(screen.getAllByText(/^Ali/).map(({ textContent }) => textContent)).toContain('Ali 5000')
})

test('after the order changes, the visible rows are rendered first, and the rows just outside the screen later', async () => {
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(72)
  vi.stubGlobal('scrollY', 0)
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect())
  const people = Array.from({ length: 100 }, (_, i) => `Ali ${i}`)
  const list = (rows: string[]) => (
    <MemoryRouter>
      <VirtualRows rows={rows} keyOf={(name) => name}>
        {(name) => name}
      </VirtualRows>
    </MemoryRouter>
  )
  const { rerender } = render(list(people))
  await screen.findByText('Ali 20')

  // The first key changes from Ali 0 to Ali 99, which resets the overscan to 0. Ali 79, now at
  // index 20, appears once the overscan has grown frame by frame to 21.
  rerender(list([...people].reverse()))
  expect(screen.getByText('Ali 99')).toBeTruthy()
  expect(screen.queryByText('Ali 79')).toBeNull()
  await screen.findByText('Ali 79')
})
