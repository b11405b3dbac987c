import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type axe from 'axe-core'
import type { Page } from 'playwright-core'

const axeSource = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

const textNamespaces = readdirSync(new URL('../client/texts/', import.meta.url))
  .filter((file) => file.endsWith('.json'))
  .map((file) => file.slice(0, -'.json'.length))
/** Matches the key of a text, such as `stock.status.sold`, but not a file name. */
const textKeyPattern = `(?<![\\w.@/-])(?:${textNamespaces.join('|')})(?:\\.\\w+)+(?<!\\.(?:csv|jpe?g|json|pdf|png|xlsx|zip))(?![\\w.@/-])`

/**
 * Returns the serious and critical problems that axe-core finds on the present page, such as faint text or a button without a
 * name. Also finds keys that are shown instead of their text.
 */
export async function findA11yProblems(page: Page): Promise<string[]> {
  try {
    if (!(await page.evaluate('"axe" in window'))) await page.evaluate(axeSource)
    return await page.evaluate(findProblemsInPage, textKeyPattern)
  } catch (error) {
    // Report nothing if the page was closed or has navigated in the meantime.
    if (/context was destroyed|has been closed|reading 'run'/.test(String(error))) return []
    throw error
  }
}

async function findProblemsInPage(textKeyPattern: string) {
  // Finish colour transitions first: halfway between two colours, text may be unreadable.
  for (const transition of document.getAnimations())
    if (transition instanceof CSSTransition) transition.finish()
  const { violations } = await (window as unknown as { axe: typeof axe }).axe.run({
    preload: false,
    resultTypes: ['violations'],
    // Users of voice control say the text that they see on a button, so its name must contain this text. The rule is off by
    // default.
    rules: { 'label-content-name-mismatch': { enabled: true } },
  })
  const pageName = `${location.pathname} (${document.documentElement.dataset.theme})`
  const problems = violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes
        .slice(0, 3)
        .map(({ html, any }) => `${pageName} ${id}: ${any[0]?.message ?? ''} ${html.slice(0, 250)}`),
    )
  const shownTexts = ['placeholder', 'aria-label', 'title', 'alt'].flatMap((name) =>
    Array.from(document.querySelectorAll(`[${name}]`), (element) => element.getAttribute(name)),
  )
  const textWalker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
  while (textWalker.nextNode()) shownTexts.push(textWalker.currentNode.nodeValue)
  const shownKeys = new Set(shownTexts.join('\n').match(new RegExp(textKeyPattern, 'g')))
  return [...problems, ...[...shownKeys].map((key) => `${pageName} shows the key of a text: ${key}`)]
}

/** Checks the accessibility of each page and panel that the test opens. */
export async function checkA11yOnEachScreen(page: Page, report: (problems: string[]) => void) {
  const uncheckedElements = page.locator(':is(h1, [role=dialog]):not([data-seen])')
  await page.addLocatorHandler(
    uncheckedElements.first(),
    async () => {
      await uncheckedElements
        .evaluateAll((elements) => elements.map((element) => element.setAttribute('data-seen', '')))
        .catch(() => {})
      report(await findA11yProblems(page))
    },
    { noWaitAfter: true },
  )
}
