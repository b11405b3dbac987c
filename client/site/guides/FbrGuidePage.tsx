/*
 * Builds the guide about connecting a shop to the FBR from numbered texts. The page holds no
 * wording itself: it registers its texts when the module loads, then names a key group and a count
 * for each section, and the shared guide components look the texts up. Only the numbered cards,
 * the badge for who does a step and the warning about secrets are particular to this guide. The
 * counts must agree with the texts, because each number up to the count is turned into a key.
 */
import texts from 'virtual:texts/fguide'
import { Handshake, Headset, Landmark, Store, TriangleAlert } from 'lucide-react'
import { addTexts } from '../../foundation/text/dictionary.ts'
import { countList, useTextByKey } from '../words.ts'
import {
  GuideExample,
  GuideFrame,
  GuideOpening,
  GuideRows,
  GuideSection,
  GuideSteps,
  GuideTickList,
  NumberCircle,
  SettingsLink,
  smallTextClass,
} from './GuideFrame.tsx'

// Runs on import, before the page can render, so that the keys starting with `fguide` can be found
// by then.
addTexts(texts)

/** Who does a step: `you` is the shop, `we` is the provider. */
type WhoCode = 'you' | 'we' | 'both'

/**
 * `satisfies` makes a missing code a type error, while each entry keeps its exact type for the
 * lookup in the badge.
 */
const whoBadges = {
  you: { Icon: Store, colourClass: 'bg-gold-tint text-ink' },
  we: { Icon: Headset, colourClass: 'bg-emerald-tint text-emerald-deep' },
  both: { Icon: Handshake, colourClass: 'bg-ground text-ink' },
} satisfies Record<WhoCode, unknown>

/** Explains how a shop connects to the tax authority (FBR), so that its bills are sent there. */
export function FbrGuidePage() {
  // The opening draws sections 1 and 2, so the numbers here start at 3. In section 3 a card has
  // two texts, title and body. In section 5 it has three: for step 2, `fguide.s5.r.2.1` holds the
  // code of who does it, `.2` the title and `.3` the body.
  const getText = useTextByKey()
  return (
    <GuideFrame id="fbr-guide" textGroup="fguide" testidPrefix="fg" icon={Landmark}>
      <GuideOpening pointCount={3} />
      <GuideSection no={3}>
        <p className="text-muted">{getText('fguide.s3.intro')}</p>
        <ol className="space-y-2.5">
          {countList(6).map((no) => (
            <NumberedCard
              key={no}
              no={no}
              title={getText(`fguide.s3.r.${no}.1`)}
              text={getText(`fguide.s3.r.${no}.2`)}
            />
          ))}
        </ol>
        <SecretsWarning />
      </GuideSection>
      <GuideSection no={4}>
        <p className="text-muted">{getText('fguide.s4.intro')}</p>
        <GuideSteps textGroup="fguide.s4.p" count={5} />
        <GuideExample textKey="fguide.s4.ex" />
      </GuideSection>
      <GuideSection no={5}>
        <p className="text-muted">{getText('fguide.s5.intro')}</p>
        <ol className="space-y-2.5">
          {countList(8).map((no) => (
            <NumberedCard
              key={no}
              no={no}
              who={getText(`fguide.s5.r.${no}.1`)}
              title={getText(`fguide.s5.r.${no}.2`)}
              text={getText(`fguide.s5.r.${no}.3`)}
            />
          ))}
        </ol>
        <SettingsLink />
      </GuideSection>
      <GuideSection no={6}>
        <GuideRows textGroup="fguide.s6.r" count={4} />
      </GuideSection>
      <GuideSection no={7}>
        <GuideRows textGroup="fguide.s7.r" count={5} />
      </GuideSection>
      <GuideSection no={8}>
        <GuideTickList textGroup="fguide.s8.p" count={4} />
      </GuideSection>
      <GuideSection no={9}>
        <GuideRows textGroup="fguide.s9.r" count={4} />
      </GuideSection>
    </GuideFrame>
  )
}

/** A numbered step. `who` says who does it: the shop, the provider, or both. */
function NumberedCard({ no, title, text, who }: { no: number; title: string; text: string; who?: string }) {
  // Cards without `who`, as in section 3, get neither the attribute nor the badge.
  return (
    <li data-who={who} className="flex gap-3.5 rounded-xl border border-line p-4">
      <NumberCircle no={no} large />
      <div className="min-w-0">
        <p className="flex min-h-8 flex-wrap items-center gap-x-3">
          <b>{title}</b>
          {who && <WhoBadge who={who} />}
        </p>
        <p className={`text-muted ${smallTextClass}`}>{text}</p>
      </div>
    </li>
  )
}

function WhoBadge({ who }: { who: string }) {
  // `who` comes from a text entry, so the type system can't check it. That entry must hold a code
  // such as `you`, not a translated word. An unknown code gets the look of `both`, but its label
  // is still looked up under the code that was given.
  const { Icon, colourClass } = whoBadges[who as WhoCode] ?? whoBadges.both
  return (
    <span
      className={`inline-flex items-center gap-1.5 rounded-full px-2.5 py-0.5 text-[0.8125rem] font-semibold ${colourClass}`}
    >
      <Icon size={14} />
      {useTextByKey()(`fguide.who.${who}`)}
    </span>
  )
}

/** Warns the shop not to share its password or token with anybody. The provider never asks for them. */
function SecretsWarning() {
  // The title has its own key, and the two points are numbered `fguide.s3.never.p.1` and
  // `fguide.s3.never.p.2`.
  const getText = useTextByKey()
  return (
    <div data-testid="fg-never" className="rounded-xl border border-payable/40 bg-payable-tint p-4">
      <p className="mb-2 flex items-center gap-2 font-bold">
        <TriangleAlert size={20} className="text-payable" />
        {getText('fguide.s3.never.t')}
      </p>
      <ul className={`list-disc space-y-1.5 ps-7 ${smallTextClass}`}>
        {countList(2).map((no) => (
          <li key={no}>{getText(`fguide.s3.never.p.${no}`)}</li>
        ))}
      </ul>
    </div>
  )
}
