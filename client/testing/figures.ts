import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { openScreen } from './screen.tsx'
import { type MockAnswers, mockServer } from './server.ts'

export interface FiguresCase {
  page: ReactNode
  url?: string
  /** The server's answers. Create them with `aFullRecord`, so that no number occurs twice. */
  answers: MockAnswers
  /**
   * The text before each figure on the page, with the path of the figure in the answers: `{ ' To give Rs. ': 'dues.to_give' }`.
   */
  figures: Record<string, string>
}

/** Tests that each figure of a page is under its own label. Other tests don't notice if two figures are exchanged. */
export const testFigures = (cases: Record<string, FiguresCase>) =>
  test.each(Object.keys(cases))('on %s, each figure is under its own label', async (name) => {
    const { page, url, answers, figures } = cases[name]!
    mockServer(answers)
    await openScreen(page, 'owner', url)
    const text = document.body.textContent.replaceAll('\u00a0', ' ').replace(/(?<=\d),(?=\d{3})/g, '')
    const allAnswers: unknown = Object.assign({}, ...Object.values(answers))
    const expectedFigures = Object.entries(figures).map(([label, path]) => ({
      path,
      text: label + valueAt(path, allAnswers),
    }))
    expect(expectedFigures.filter((figure) => !text.includes(figure.text))).toEqual([])
  })

const valueAt = (path: string, answer: unknown) =>
  path.split('.').reduce((part, name) => (part as Record<string, unknown>)[name], answer)
