/** In a bazaar the connection breaks every few minutes, and is back a moment later. */
export async function insist<Module>(load: () => Promise<Module>): Promise<Module> {
  for (let pause = 500; ; pause *= 2) {
    try {
      return await load()
    } catch (error) {
      if (pause > 4_000) throw error
      await new Promise((later) => setTimeout(later, pause))
    }
  }
}
