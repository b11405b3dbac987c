/*
 * Answers requests for the client's page and writes three text files for crawlers on request. For
 * the page, the path decides what is added: a customer's link gets only the mark against indexing,
 * other paths get the full metadata. The text files take their facts from the same `describeSite`,
 * and one render function each turns them into the finished text. The page and the files thus
 * agree on the site's address and on the app.
 */
import type { AddressInfo } from 'node:net'
import type { FastifyInstance } from 'fastify'
import { guidePaths, landingPaths, topicPaths } from '../../contract/site/pages.ts'
import { serveAndroidApp, serveClient } from '../client-files.ts'
import { escapeHtml } from '../core/documents/html.ts'
import type { Environment } from '../core/environment.ts'
import { addMetadata, hideFromSearchEngines } from './page.ts'
import { compact, describeSite, type Site } from './site.ts'
import * as words from './words.ts'

/** Serves everything outside `/api`: the client's single page, and the files that crawlers read. */
export async function serveSite(server: FastifyInstance, environment: Environment, builtClient?: string) {
  // Ask for the port only when a request comes: before the server listens, `address()` is null and
  // the configured port stands in. The port matters only for the `localhost` address that is used
  // when `PUBLIC_URL` isn't set.
  const findPort = () => (server.server.address() as AddressInfo | null)?.port ?? environment.PORT
  // Describe the site again for each request, because the provider may add the Android app at any time.
  const site = () => describeSite(environment, findPort())
  await serveClient(server, builtClient, (page, path) =>
    // `/b/…` and `/r/…` are the links to a customer's bill and repair. Search engines must not list them.
    /^\/[br]\//.test(path) ? hideFromSearchEngines(page) : addMetadata(page, site()),
  )
  serveAndroidApp(server, environment)

  // `render(site())` runs inside the handler, not at start-up. With `no-cache`, a browser may
  // store the text but must ask again before using it.
  const serve = (path: string, type: string, render: (site: Site) => string) =>
    server.get(path, (_, reply) =>
      reply.type(`${type}; charset=utf-8`).header('cache-control', 'no-cache').send(render(site())),
    )
  serve('/robots.txt', 'text/plain', renderRobots)
  serve('/sitemap.xml', 'application/xml', renderSitemap)
  serve('/llms.txt', 'text/plain', renderLlmsText)
}

/**
 * For crawlers that follow the robots standard the longest matching rule wins, so `Allow: /`
 * leaves `Disallow: /api/` in force. The sitemap line needs a full URL, hence `baseUrl`.
 */
const renderRobots = ({ baseUrl }: Site) => `# The public pages are open to search and answer engines.
# The shops' data under /api is private and never crawled.
User-agent: *
${['/', ...landingPaths, ...guidePaths, '/llms.txt'].map((path) => `Allow: ${path}`).join('\n')}
Disallow: /api/
# The provider's control room is nothing for a search engine.
Disallow: /control
Disallow: /admin

# Answer engines are welcome on the public pages.
${['GPTBot', 'OAI-SearchBot', 'PerplexityBot', 'ClaudeBot'].map((name) => `User-agent: ${name}\nAllow: /\nDisallow: /api/\n`).join('\n')}
User-agent: Google-Extended
Allow: /

Sitemap: ${baseUrl}/sitemap.xml
`

function renderSitemap({ baseUrl, updatedOn }: Site): string {
  // Takes the frequency and priority first and returns a function of the path, so that `map` can
  // use it. Base and path are joined without a slash: the base must have none at its end, and each
  // path must start with one.
  const renderEntry = (changeFrequency: string, priority: string) => (path: string) =>
    `  <url><loc>${escapeHtml(baseUrl + path)}</loc><lastmod>${updatedOn}</lastmod><changefreq>${changeFrequency}</changefreq><priority>${priority}</priority></url>`
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<urlset xmlns="http://www.sitemaps.org/schemas/sitemap/0.9">',
    renderEntry('weekly', '1.0')('/welcome'),
    ...Object.values(topicPaths).map(renderEntry('weekly', '0.9')),
    ...guidePaths.map(renderEntry('monthly', '0.6')),
    '</urlset>\n',
  ].join('\n')
}

function renderLlmsText(site: Site): string {
  const { baseUrl, androidAppUrl, company, repairSite } = site
  const renderList = (points: string[]) => points.map((point) => `- ${point}`).join('\n')
  const makerFacts = compact([
    company,
    site.providerSite,
    site.person,
    site.whatsapp && `WhatsApp ${site.whatsapp}`,
  ])
  // The entries for the app and the related site are undefined when there is none, and `compact`
  // drops them, so no empty points appear.
  const links = compact([
    `Website: ${baseUrl}/welcome`,
    `For mobile accessories shops: ${baseUrl}${topicPaths.accessories}`,
    `For laptop shops: ${baseUrl}${topicPaths.laptops}`,
    `For used-mobile dealers: ${baseUrl}${topicPaths.used}`,
    `Printer guide (which printer, sticker sizes, how to connect): ${baseUrl}/printer-guide`,
    `FBR guide (what a shop brings, who does which step): ${baseUrl}/fbr-guide`,
    androidAppUrl && `Android app: ${androidAppUrl}`,
    `Maker: ${makerFacts.join(', ')}`,
    repairSite && `Related site (Tinkerfold, phone repairs): ${repairSite}`,
  ])
  const { online, offline, verify, consent, languages } = words.differences(site)
  const questions = words.questions(site)
  // `as const` keeps the names literal, so a key that `questions` lacks is a type error. The text
  // follows this order.
  const commonQuestions = (
    [
      'urdu',
      'offline',
      'accessoriesOnly',
      'laptops',
      'builtIn',
      'printers',
      'reports',
      'oldDealings',
    ] as const
  ).map((name) => questions[name])
  return `# Veltora — ${words.whatItIs}

> Veltora (${words.urduName}), by ${company}. ${words.description(site)}

${renderList(links)}

## Who it is for

${renderList([...words.audiences.map(([name, about]) => `${name}: ${about}`), 'Repair counters: job sheets, outside labs and repair stickers'])}

## What makes it different

${renderList([`${online} ${offline}`, verify, consent, languages])}

## Modules

${renderList(words.modules)}

## Common questions

${renderList([...commonQuestions, words.aboutStaff].map((pair) => pair.join(' ')))}
`
}
