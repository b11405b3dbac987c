/** What a test file has opened and has to end with it. */
export const cleanups = new Set<() => Promise<unknown>>()
