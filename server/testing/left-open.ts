/** What a test file has opened and has to end with it. */
export const leftOpen = new Set<() => Promise<unknown>>()
