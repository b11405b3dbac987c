/*
 * Renders the landing page sections that describe the software in words and cards. The content
 * comes as lists of keys from `lists.ts`, and each section builds text keys from them, such as
 * `landing.unique.${key}.t`, which the function from `useTextByKey` turns into text. A new list
 * entry therefore needs matching texts too. The sections keep no state of their own: the folding
 * parts written here are native `details` elements. `FeatureCards` draws both the new features and
 * the modules, with the differences between the groups passed in as props.
 */
import { Download } from 'lucide-react'
import { Link } from 'react-router'
import { type LandingTopic, topicPaths } from '../../../contract/site/pages.ts'
import { tints } from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { countList, useTextByKey } from '../words.ts'
import { Chevron, FeatureCard, GuideCard, IconTile, TickedItem } from './cards.tsx'
import {
  audiences,
  basicFeatures,
  extraFeatures,
  type Feature,
  faqTopics,
  moduleCards,
  moduleGuides,
  newFeatures,
  newFeaturesShown,
  uniqueCards,
} from './lists.ts'
import { useShotLanguage, ZoomableShot, ZoomHint } from './pictures.tsx'
import { useProviderContact } from './provider.ts'
import {
  buttonClasses,
  CallToAction,
  cardGridClass,
  containerClass,
  FullWidthSection,
  headingClass,
  paperSectionClass,
  SectionHeading,
  smallPrintClass,
  summaryClass,
} from './sections.tsx'

/* The sections that explain what the software does. */

export function TopicBlock({ topic }: { topic: LandingTopic }) {
  const getText = useTextByKey()
  // `SectionHeading` gets bare keys built from this prefix because it looks up `title` and `sub`
  // itself. The list items are looked up here, with `.p` and a number after the prefix.
  const keyPrefix = `landing.topic.${topic}`
  return (
    <FullWidthSection testid="landing-topic">
      <div
        className={`${containerClass} grid grid-cols-1 gap-8 wide:grid-cols-2 wide:items-center wide:gap-16`}
      >
        <div>
          <SectionHeading title={`${keyPrefix}.q`} sub={`${keyPrefix}.a`} />
          <div className="flex flex-wrap gap-3 max-[640px]:*:grow">
            <CallToAction />
            <Link to="/welcome" data-testid="topic-all" className={buttonClasses.plain}>
              {getText('landing.topicAll')}
            </Link>
          </div>
        </div>
        <ul className="grid grid-cols-1 gap-3">
          {countList(4).map((no) => (
            <TickedItem key={no} className="card p-5">
              {getText(`${keyPrefix}.p${no}`)}
            </TickedItem>
          ))}
        </ul>
      </div>
    </FullWidthSection>
  )
}

export function Differences() {
  const getText = useTextByKey()
  // Cards marked `isOtherLanguage` show their screenshot in the language the visitor isn't using:
  // `en` on an Urdu page, otherwise `ur`. The other cards pass `undefined`, so that `ZoomableShot`
  // falls back to the visitor's own language.
  const otherLanguage = useShotLanguage() === 'ur' ? 'en' : 'ur'
  // False as long as the shop info hasn't arrived. The `android` card then has the `inBrowser`
  // title and no download link. Title and link test the same flag, so change them together.
  const { hasAndroidApp } = useProviderContact()
  return (
    <FullWidthSection id="unique" testid="landing-unique" background="bg-[#0e1613] text-white">
      <div className={containerClass}>
        <SectionHeading
          badge={getText('landing.uniqueBadge')}
          title="landing.uniqueTitle"
          sub="landing.uniqueSub"
          isOnDark
        />
        <ul className={cardGridClass}>
          {uniqueCards.map(({ key, icon, shot, web, isOtherLanguage }) => (
            <li key={key} className="overflow-hidden rounded-2xl border border-white/10 bg-[#17211d]">
              <ZoomableShot shot={shot} web={web} lang={isOtherLanguage ? otherLanguage : undefined} banner />
              <div className="p-5">
                <p className="flex items-center gap-3 text-[1.125rem] font-bold">
                  <IconTile icon={icon} tone="bg-white/10 text-[#f0c869]" />
                  {getText(
                    key === 'android' && !hasAndroidApp
                      ? 'landing.unique.android.inBrowser'
                      : `landing.unique.${key}.t`,
                  )}
                </p>
                <p className="mt-3 text-[0.9375rem] text-[#c3cec7]">{getText(`landing.unique.${key}.d`)}</p>
                <ul className="mt-4 space-y-1.5">
                  {countList(2).map((no) => (
                    <TickedItem key={no} tickClass="text-[#f0c869]">
                      {getText(`landing.unique.${key}.p${no}`)}
                    </TickedItem>
                  ))}
                </ul>
                {key === 'android' && hasAndroidApp && (
                  <a href="/app.apk" className={`${buttonClasses.gold} mt-5 w-full`}>
                    <Download size={20} />
                    {getText('landing.unique.android.cta')}
                  </a>
                )}
              </div>
            </li>
          ))}
        </ul>
      </div>
    </FullWidthSection>
  )
}

/**
 * Without a `topic`, lists all audiences and shows no heading. With one, adds the heading and
 * drops the audience that belongs to this topic, so that the list doesn't link back to it.
 * Audiences without a topic of their own pass the filter in both cases.
 */
export function Audiences({ topic }: { topic?: LandingTopic }) {
  const getText = useTextByKey()
  // Inside `map`, `topic` is the audience's own topic and hides the prop of the same name. The
  // link depends on this inner value: an audience without a topic gets no link, even on a topic
  // page.
  return (
    <FullWidthSection testid="landing-for" background={paperSectionClass}>
      <div className={containerClass}>
        {topic && <SectionHeading title="landing.topicAlso" />}
        <ul className="grid grid-cols-1 gap-x-12 gap-y-9 min-[640px]:grid-cols-2 wide:grid-cols-3 wide:gap-y-12">
          {audiences
            .filter((audience) => !topic || audience.topic !== topic)
            .map(({ key, icon, topic }) => (
              <li key={key} className="flex gap-4">
                <IconTile icon={icon} tone={tints.gold} />
                <div>
                  <p className="text-[1.125rem] font-bold">{getText(`landing.for.${key}.t`)}</p>
                  <p className={`mt-1 ${smallPrintClass}`}>{getText(`landing.for.${key}.d`)}</p>
                  {topic && (
                    <Link
                      to={topicPaths[topic]}
                      data-testid={`for-${topic}`}
                      className="inline-block py-2 font-bold text-emerald-deep underline-offset-4 hover:underline"
                    >
                      {getText('landing.forMore')} <span className="inline-block rtl:-scale-x-100">→</span>
                    </Link>
                  )}
                </div>
              </li>
            ))}
        </ul>
      </div>
    </FullWidthSection>
  )
}

interface CardsProps {
  features: Feature[]
  /** Returns the text keys for the title and text of a card. */
  toTextKeys: (key: string) => [title: string, text: string]
  tone: string
  /**
   * Replaces the default grid instead of adding to it, so it has to include `grid` and the
   * columns.
   */
  gridClass?: string
}

function FeatureCards({ features, toTextKeys, tone, gridClass = cardGridClass }: CardsProps) {
  const getText = useTextByKey()
  return (
    <ul className={gridClass}>
      {features.map(({ key, ...card }) => {
        // The order of the pair matters: title key first, then text key. Both are looked up here,
        // so `FeatureCard` receives finished text, unlike `SectionHeading`.
        const [title, text] = toTextKeys(key)
        // `title`, `text` and `tone` come after the spread and so win over fields of the same name
        // in a feature.
        return <FeatureCard key={key} {...card} title={getText(title)} text={getText(text)} tone={tone} />
      })}
    </ul>
  )
}

/**
 * Builds `toTextKeys` for groups whose texts follow the usual pattern. For the group `new` and a
 * card key `x`, the result is `landing.new.x.t` and `landing.new.x.d`.
 */
const createTextKeyFunction =
  (group: string): CardsProps['toTextKeys'] =>
  (key) => [`landing.${group}.${key}.t`, `landing.${group}.${key}.d`]

export function NewFeatures() {
  const getText = useTextByKey()
  // Together with `slice(0, newFeaturesShown)` below, this splits the list without gap or overlap,
  // so the order of the list decides which features are visible at once. With 10 features and a
  // limit of 6, the first 6 are shown and the summary counts the other 4.
  const earlierFeatures = newFeatures.slice(newFeaturesShown)
  return (
    <FullWidthSection id="new">
      <div className={containerClass}>
        <SectionHeading badge={getText('landing.newBadge')} title="landing.newTitle" sub="landing.newSub">
          <ZoomHint />
        </SectionHeading>
        <FeatureCards
          features={newFeatures.slice(0, newFeaturesShown)}
          toTextKeys={createTextKeyFunction('new')}
          tone="bg-emerald text-white"
        />
        <details className="group mt-8">
          <summary
            className={`${summaryClass} mx-auto min-h-13 w-fit rounded-full border border-edge bg-surface px-6 font-bold group-open:mb-8 hover:shade`}
          >
            {fillIn(getText('landing.earlier'), { n: earlierFeatures.length })}
            <Chevron />
          </summary>
          <FeatureCards
            features={earlierFeatures}
            toTextKeys={createTextKeyFunction('new')}
            tone={tints.ok}
          />
        </details>
      </div>
    </FullWidthSection>
  )
}

/** Explains how each part of the software works. The website calls these parts *modules*. */
export function ModuleGuide() {
  // React doesn't hand `key` to the component, so the same value is passed again as `name`. The id
  // `guide` is the target of the `SectionLink` in `Video`; the two must stay equal.
  return (
    <FullWidthSection id="guide" testid="landing-guide" background={paperSectionClass}>
      <div className={containerClass}>
        <SectionHeading title="landing.guideTitle" sub="landing.guideSub">
          <ZoomHint />
        </SectionHeading>
        <ul className="grid grid-cols-1 items-start gap-3 wide:grid-cols-2 wide:gap-4">
          {moduleGuides.map(({ key, ...card }) => (
            <GuideCard key={key} name={key} {...card} />
          ))}
        </ul>
      </div>
    </FullWidthSection>
  )
}

/** Lists all parts of the software. The website calls them *modules*. */
export function Modules() {
  const getText = useTextByKey()
  const renderGroupTitle = (key: string) => (
    <p className="mt-10 mb-4 flex items-center gap-4 text-[1.125rem] font-bold after:h-px after:flex-1 after:bg-line">
      {getText(key)}
    </p>
  )
  // The optional modules take their titles from `modules.${name}` and only the descriptions from
  // the landing texts, so they need their own function instead of `createTextKeyFunction`. The
  // grid of the extras stops at two columns.
  return (
    <FullWidthSection id="modules">
      <div className={containerClass}>
        <SectionHeading title="landing.modulesTitle" sub="landing.modulesSub" />
        {renderGroupTitle('landing.basicsTitle')}
        <FeatureCards features={basicFeatures} toTextKeys={createTextKeyFunction('basics')} tone={tints.ok} />
        {renderGroupTitle('landing.optionalTitle')}
        <FeatureCards
          features={moduleCards}
          toTextKeys={(name) => [`modules.${name}`, `landing.optional.${name}`]}
          tone={tints.khata}
        />
        {renderGroupTitle('landing.extrasTitle')}
        <FeatureCards
          features={extraFeatures}
          toTextKeys={createTextKeyFunction('extras')}
          tone={tints.gold}
          gridClass="grid grid-cols-1 gap-3 min-[640px]:grid-cols-2 wide:gap-4"
        />
      </div>
    </FullWidthSection>
  )
}

export function Questions() {
  const getText = useTextByKey()
  // On wide screens the title stays in view while the answers scroll. This needs `items-start`: a
  // stretched title would be as tall as its row and have no room to stick. The `details` elements
  // are independent, so several answers can be open at once.
  return (
    <FullWidthSection id="faq" testid="landing-faq">
      <div
        className={`${containerClass} grid grid-cols-1 items-start gap-6 wide:grid-cols-[1fr_2fr] wide:gap-16`}
      >
        <h2 className={`${headingClass} wide:sticky wide:top-24`}>{getText('landing.faqTitle')}</h2>
        <div className="card divide-y divide-line">
          {faqTopics.map((key) => (
            <details key={key} className="group">
              <summary className={`${summaryClass} justify-between px-5 py-4 font-semibold hover:shade`}>
                {getText(`landing.faq.${key}.q`)}
                <Chevron />
              </summary>
              <p className="px-5 pt-1 pb-5 text-muted">{getText(`landing.faq.${key}.a`)}</p>
            </details>
          ))}
        </div>
      </div>
    </FullWidthSection>
  )
}
