/** In a bazaar the connection breaks every few minutes, and is back a moment later. */
export async function importWithRetry<Module>(load: () => Promise<Module>): Promise<Module> {
  let ask = load
  for (let pause = 500; ; pause *= 2) {
    try {
      return await ask()
    } catch (error) {
      if (pause > 4_000) throw error
      ask = elsewhere<Module>(error) ?? load
      await new Promise((later) => setTimeout(later, pause))
    }
  }
}

/** A file of the screens didn't come, as Chrome and Firefox say it, and Safari. */
export const isImportError = (error: unknown) =>
  /dynamically imported module|Importing a module script/.test(String(error))

let tries = 0

/**
 * Chrome never asks again for a file that has failed once, as long as the page is open: it has to have another address. The own
 * one is fetched as well, for the next time that the page is opened without internet.
 */
function elsewhere<Module>(error: unknown) {
  const address = /dynamically imported module: ([^\s?]+)/.exec(String(error))?.[1]
  if (!address) return
  return async (): Promise<Module> => {
    const file = await import(/* @vite-ignore */ `${address}?${++tries}`)
    fetch(address)
      .then((answer) => answer.blob())
      .catch(() => {})
    return file
  }
}
