import type { AddressInfo } from 'node:net'
import type { FastifyInstance } from 'fastify'
import { guidePaths, landingPaths, topicPaths } from '../../contract/site/pages.ts'
import { serveAndroidApp, serveClient } from '../client-files.ts'
import { escapeHtml } from '../core/documents/html.ts'
import type { Environment } from '../core/environment.ts'
import { completePage, hidePage } from './page.ts'
import { compact, describeSite, type Site } from './site.ts'
import * as words from './words.ts'

/** Serves everything outside `/api`: the client's single page, and the files that crawlers read. */
export async function serveSite(server: FastifyInstance, environment: Environment, builtClient?: string) {
  const port = () => (server.server.address() as AddressInfo | null)?.port ?? environment.PORT
  // Describe the site again for each request, because the provider may add the Android app at any time.
  const site = () => describeSite(environment, port())
  await serveClient(server, builtClient, (page, path) =>
    // `/b/…` and `/r/…` are the links to a customer's bill and repair. Search engines must not list them.
    /^\/[br]\//.test(path) ? hidePage(page) : completePage(page, site()),
  )
  serveAndroidApp(server, environment)

  const serve = (path: string, type: string, render: (site: Site) => string) =>
    server.get(path, (_, reply) =>
      reply.type(`${type}; charset=utf-8`).header('cache-control', 'no-cache').send(render(site())),
    )
  serve('/robots.txt', 'text/plain', renderRobots)
  serve('/sitemap.xml', 'application/xml', renderSitemap)
  serve('/llms.txt', 'text/plain', renderLlmsText)
}

const renderRobots = ({ base }: Site) => `# The public pages are open to search and answer engines.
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

Sitemap: ${base}/sitemap.xml
`

function renderSitemap({ base, updated }: Site): string {
  const renderEntry = (changeFrequency: string, priority: string) => (path: string) =>
    `  <url><loc>${escapeHtml(base + path)}</loc><lastmod>${updated}</lastmod><changefreq>${changeFrequency}</changefreq><priority>${priority}</priority></url>`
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
  const { base, app, company, repairSite } = site
  const list = (points: string[]) => points.map((point) => `- ${point}`).join('\n')
  const maker = compact([
    company,
    site.providerSite,
    site.person,
    site.whatsapp && `WhatsApp ${site.whatsapp}`,
  ])
  const links = compact([
    `Website: ${base}/welcome`,
    `For mobile accessories shops: ${base}${topicPaths.accessories}`,
    `For laptop shops: ${base}${topicPaths.laptops}`,
    `For used-mobile dealers: ${base}${topicPaths.used}`,
    `Printer guide (which printer, sticker sizes, how to connect): ${base}/printer-guide`,
    `FBR guide (what a shop brings, who does which step): ${base}/fbr-guide`,
    app && `Android app: ${app}`,
    `Maker: ${maker.join(', ')}`,
    repairSite && `Related site (Tinkerfold, phone repairs): ${repairSite}`,
  ])
  const { online, offline, verify, consent, languages } = words.differences(site)
  const questions = words.questions(site)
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

${list(links)}

## Who it is for

${list([...words.audiences.map(([name, about]) => `${name}: ${about}`), 'Repair counters: job sheets, outside labs and repair stickers'])}

## What makes it different

${list([`${online} ${offline}`, verify, consent, languages])}

## Modules

${list(words.modules)}

## Common questions

${list([...commonQuestions, words.aboutStaff].map((pair) => pair.join(' ')))}
`
}
