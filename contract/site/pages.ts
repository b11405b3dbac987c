/** The website's pages for special kinds of shops, in the order of the footer. */
export const topicPaths = {
  accessories: '/accessories-shop-software',
  laptops: '/laptop-shop-software',
  used: '/used-mobile-shop-software',
} as const
export type LandingTopic = keyof typeof topicPaths
export const landingTopics = Object.keys(topicPaths) as LandingTopic[]

export const landingPaths: string[] = ['/welcome', ...Object.values(topicPaths)]
export const guidePaths = ['/printer-guide', '/fbr-guide']
