/*
 * Rewrites the client's HTML page as text, in one of two ways. `addMetadata` replaces the title
 * element with a whole block of head tags and puts a plain summary before the end of the body;
 * `hideFromSearchEngines` keeps the title and adds one tag after it. Both look for fixed tags. For
 * `addMetadata` the title must stand on one line and the body must have its closing tag, or that
 * addition is left out without an error.
 */
import { escapeHtml } from '../core/documents/html.ts'
import { compact, type Site } from './site.ts'
import * as words from './words.ts'

/** Adds metadata and texts to the client's page: for search engines, link previews and browsers without scripts. */
export function addMetadata(html: string, site: Site): string {
  // Pass functions to `replace`: in a string, a "$" from a setting would have a special meaning.
  return html
    .replace(/<title>.*<\/title>/, () => renderHead(site))
    .replace('</body>', () => `${renderSummary(site)}</body>`)
}

/** Hides the client's page from search engines, and leaves out the advertising. */
export const hideFromSearchEngines = (html: string) =>
  html.replace('</title>', `</title>\n    ${metaTag('robots', 'noindex')}`)

/**
 * Escapes the content here, so callers pass plain text; text escaped before would show its
 * entities. The name goes in as it is and must be a fixed word.
 */
const metaTag = (name: string, content: string) => `<meta name="${name}" content="${escapeHtml(content)}" />`
const openGraphTag = (name: string, content: string) =>
  `<meta property="og:${name}" content="${escapeHtml(content)}" />`
/**
 * Link previews need a full URL for the picture, not a path.
 */
const pictureUrl = ({ baseUrl }: Site) => `${baseUrl}/landing/og-home.jpg`

function renderHead(site: Site): string {
  const homeUrl = `${site.baseUrl}/welcome`
  const shopKinds = 'for mobile, laptop and accessories shops'
  return [
    `<title>${words.title} · ${words.urduName}</title>`,
    metaTag('description', words.description(site)),
    metaTag('keywords', words.keywords.join(', ')),
    metaTag('author', site.company),
    metaTag('application-name', 'Veltora'),
    metaTag('robots', 'index, follow, max-image-preview:large'),
    `<link rel="canonical" href="${escapeHtml(homeUrl)}" />`,
    // All languages have the same URL: the visitor chooses the language on the page.
    ...['en', 'ur', 'x-default'].map(
      (language) => `<link rel="alternate" hreflang="${language}" href="${escapeHtml(homeUrl)}" />`,
    ),
    '<link rel="sitemap" type="application/xml" href="/sitemap.xml" />',
    openGraphTag('type', 'website'),
    openGraphTag('site_name', [...new Set(['Veltora', site.company])].join(' · ')),
    openGraphTag('title', words.title),
    openGraphTag(
      'description',
      `Software ${shopKinds}: IMEI stock, used phones with CNIC verification, udhaar khata, repairs, 45 reports and FBR-ready bills. ${words.whereItRuns(site)}, in Urdu and English.`,
    ),
    openGraphTag('url', homeUrl),
    openGraphTag('image', pictureUrl(site)),
    openGraphTag('locale', 'en_PK'),
    openGraphTag('locale:alternate', 'ur_PK'),
    metaTag('twitter:card', 'summary_large_image'),
    metaTag('twitter:title', 'Veltora — mobile shop software for Pakistan'),
    metaTag(
      'twitter:description',
      `${words.whereItRuns(site)}: software ${shopKinds}, with CNIC verification, udhaar khata, repairs and 45 reports, in Urdu and English.`,
    ),
    metaTag('twitter:image', pictureUrl(site)),
    `<script type="application/ld+json">${JSON.stringify(createStructuredData(site)).replaceAll('<', '\\u003c')}</script>`,
  ].join('\n    ')
}

function createStructuredData(site: Site) {
  const companyUrl = site.providerSite ?? site.baseUrl
  const organization = { '@id': `${companyUrl}/#org` }
  return {
    '@context': 'https://schema.org',
    '@graph': [
      {
        '@type': 'Organization',
        ...organization,
        name: site.company,
        url: companyUrl,
        founder: site.person && { '@type': 'Person', name: site.person },
        telephone: site.phone,
        areaServed: 'PK',
        sameAs: compact([site.repairSite, site.baseUrl]),
      },
      {
        '@type': 'SoftwareApplication',
        '@id': `${site.baseUrl}/#app`,
        name: 'Veltora',
        alternateName: words.urduName,
        url: `${site.baseUrl}/welcome`,
        applicationCategory: 'BusinessApplication',
        applicationSubCategory:
          'Point of sale, inventory and accounts for mobile phone, laptop and accessories shops',
        description: words.description(site),
        operatingSystem: 'Android, Web browser, Windows',
        inLanguage: ['ur', 'en'],
        areaServed: 'PK',
        publisher: organization,
        downloadUrl: site.androidAppUrl,
        screenshot: pictureUrl(site),
        featureList: words.features(site),
      },
      {
        '@type': 'FAQPage',
        mainEntity: Object.values(words.questions(site)).map(([name, text]) => ({
          '@type': 'Question',
          name,
          acceptedAnswer: { '@type': 'Answer', text },
        })),
      },
    ],
  }
}

function renderSummary(site: Site): string {
  const renderLink = (url: string, text = url) => `<a href="${escapeHtml(url)}">${escapeHtml(text)}</a>`
  // Items go in as finished HTML, so that links keep working; text from the settings must be
  // escaped before it gets here.
  const renderList = (items: string[]) => `<ul>${items.map((item) => `<li>${item}</li>`).join('')}</ul>`
  const audienceItems = words.audiences.map(
    ([name, about, path]) => `${path ? renderLink(path, name) : name} — ${about}`,
  )
  const differences = [
    ...Object.values(words.differences(site)).map(escapeHtml),
    '45 reports and sheets in one list.',
    'FBR-ready tax bills, transfers between branches, and mobile numbers of any country.',
    '2,480 built-in accessories, with colours and sizes.',
    `The shop's own price code on stickers. See the ${renderLink('/printer-guide', 'printer guide')} and the ${renderLink('/fbr-guide', 'FBR guide')}.`,
  ]
  const contact = [
    ...compact([site.company, site.person, site.phone]).map(escapeHtml),
    ...compact([site.providerSite, site.repairSite]).map((url) => renderLink(url)),
  ]
  // The style stands inside `noscript`, so it hides `#root` only for visitors without scripts.
  // `all: revert` brings back the browser's own look for the summary. Language and direction are
  // set here because this text is English, whatever the page around it uses.
  return `<!-- Crawlers and answer engines that run no scripts read this; people with scripts get the app. -->
    <noscript>
      <style>#root { display: none !important } noscript * { all: revert }</style>
      <div lang="en" dir="ltr" style="max-width: 44rem; margin: auto; padding: 1rem">
        <!-- seo:top -->
        <h1>Veltora (${words.urduName}): ${words.whatItIs}</h1>
        <p>${escapeHtml(words.description(site))}</p>
        <!-- /seo:top -->
        <h2>Made for</h2>
        ${renderList(audienceItems)}
        <h2>Why it is different</h2>
        ${renderList(differences)}
        <h2>Contact</h2>
        <p>${contact.join(' · ')}</p>
      </div>
    </noscript>
  `
}
