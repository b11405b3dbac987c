/** Functions that close what a test file has opened. They run after its last test. */
export const cleanups = new Set<() => Promise<unknown>>()
