import { items } from './items.ts'

export const accessoryRoutes = [
  // One line a story.
  items,
].flat()
