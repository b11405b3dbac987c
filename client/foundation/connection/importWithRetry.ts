/**
 * Loads a module and retries for some seconds, because in a bazaar the connection breaks every few minutes and returns a moment
 * later.
 */
export async function importWithRetry<Module>(load: () => Promise<Module>): Promise<Module> {
  let tryLoad = load
  for (let pauseMs = 500; ; pauseMs *= 2) {
    try {
      return await tryLoad()
    } catch (error) {
      if (pauseMs > 4_000) throw error
      tryLoad = createLoaderWithNewUrl<Module>(error) ?? load
      await new Promise((resolve) => setTimeout(resolve, pauseMs))
    }
  }
}

/** Whether an error means that a module could not be loaded. Chrome, Firefox and Safari word it differently. */
export const isImportError = (error: unknown) =>
  /dynamically imported module|Importing a module script/.test(String(error))

let retryCount = 0

/**
 * Chrome never requests a failed module again while the page is open, so retry with a query after the URL. Also fetch the
 * original URL, so that the module is cached for use without internet.
 */
function createLoaderWithNewUrl<Module>(error: unknown) {
  const url = /dynamically imported module: ([^\s?]+)/.exec(String(error))?.[1]
  if (!url) return
  return async (): Promise<Module> => {
    const loadedModule = await import(/* @vite-ignore */ `${url}?${++retryCount}`)
    fetch(url)
      .then((answer) => answer.blob())
      .catch(() => {})
    return loadedModule
  }
}
