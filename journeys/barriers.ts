import axe from 'axe-core'
import type { Page } from 'playwright-core'

/** What axe-core calls serious or critical on the page as it stands: faint text, a button without a name. */
export async function findBarriers(page: Page): Promise<string[]> {
  try {
    if (!(await page.evaluate('"axe" in window'))) await page.evaluate(axe.source)
    return await page.evaluate(lookAtPage)
  } catch (error) {
    // The page went on to another address or was closed meanwhile.
    if (/context was destroyed|has been closed|reading 'run'/.test(String(error))) return []
    throw error
  }
}

async function lookAtPage() {
  // Half-way between two colours nothing can be read.
  for (const move of document.getAnimations()) if (move instanceof CSSTransition) move.finish()
  const { violations } = await (window as unknown as { axe: typeof axe }).axe.run({
    preload: false,
    resultTypes: ['violations'],
    // Not among its usual rules: whoever speaks to his phone says the word that he sees.
    rules: { 'label-content-name-mismatch': { enabled: true } },
  })
  const place = `${location.pathname} (${document.documentElement.dataset.theme})`
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes
        .slice(0, 3)
        .map(({ html, any }) => `${place} ${id}: ${any[0]?.message ?? ''} ${html.slice(0, 250)}`),
    )
}

/** Looks at each new screen and sheet once, before the journey's next step there. */
export async function watchForBarriers(page: Page, report: (barriers: string[]) => void) {
  const unseen = page.locator(':is(h1, [role=dialog]):not([data-seen])')
  await page.addLocatorHandler(
    unseen.first(),
    async () => {
      await unseen
        .evaluateAll((elements) => elements.map((element) => element.setAttribute('data-seen', '')))
        .catch(() => {})
      report(await findBarriers(page))
    },
    { noWaitAfter: true },
  )
}
