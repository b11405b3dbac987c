import { memo, useCallback, useDeferredValue, useEffect, useState } from 'react'
import { useLocation } from 'react-router'
import { type LandingTopic, landingTopics, topicPaths } from '../../../contract/site/pages.ts'
import { useReadingFontClass, useTextByKey } from '../words.ts'
import { ContactButtons, Footer, greenSectionClass, Header, Hero } from './frame.tsx'
import { Audiences, Differences, ModuleGuide, Modules, NewFeatures, Questions, TopicBlock } from './offer.tsx'
import { usePageHead } from './pageHead.ts'
import { ZoomContext, ZoomDialog } from './pictures.tsx'
import { siteBase } from './provider.ts'
import { ShopRequestForm } from './ShopRequestForm.tsx'
import { containerClass, FullWidthSection } from './sections.tsx'
import { Screenshots, TaxBills, Video } from './showcase.tsx'

/** The website: its home page, or a page for one kind of shop if the URL is that of a topic. */
export function LandingPage() {
  const { pathname } = useLocation()
  const topic = landingTopics.find((topic) => topicPaths[topic] === pathname)
  const getText = useTextByKey()
  const fontClass = useReadingFontClass()
  const [zoomedPath, openZoom] = useState<string | null>(null)
  const closeZoom = useCallback(() => openZoom(null), [])
  // Render the headline first and the long rest afterwards, so that a cheap phone shows something quickly.
  const showsAllSections = useDeferredValue(true, false)

  const keyPrefix = topic ? `landing.topic.${topic}` : 'landing'
  usePageHead(
    getText(`${keyPrefix}.metaTitle`),
    getText(`${keyPrefix}.metaDescription`),
    siteBase + (topic ? topicPaths[topic] : '/welcome'),
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: each topic is read from its top
  useEffect(() => void window.scrollTo(0, 0), [topic])

  return (
    <ZoomContext value={openZoom}>
      <div className={`${fontClass} [&_section]:outline-none`}>
        <Header />
        {/* The header covers the top of the page. Keep a distance from it when something gets the focus. */}
        <main className="[&_:is(a,button,summary)]:scroll-mt-18">
          <Hero keyPrefix={keyPrefix} />
          {showsAllSections && <Sections topic={topic} />}
        </main>
        <ContactButtons />
        {showsAllSections && <Footer />}
        {zoomedPath && <ZoomDialog src={zoomedPath} onClose={closeZoom} />}
      </div>
    </ZoomContext>
  )
}

const Sections = memo(({ topic }: { topic?: LandingTopic }) => (
  <>
    {topic && <TopicBlock topic={topic} />}
    <Differences />
    <Audiences topic={topic} />
    <NewFeatures />
    <TaxBills />
    <Video />
    <ModuleGuide />
    <Modules />
    <Screenshots />
    <FullWidthSection id="start" background={greenSectionClass}>
      <div className={containerClass}>
        <ShopRequestForm />
      </div>
    </FullWidthSection>
    <Questions />
  </>
))
