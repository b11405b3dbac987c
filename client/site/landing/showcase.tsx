/*
 * Shows the software in pictures: tax bills, a demo video and two strips of screenshots. Lists
 * from `lists.ts` drive most of the markup, and a shot name leads both to a file, through
 * `shotPath`, and to a caption, through `landing.shots.${shot}`. `TaxBills` leaves the choice of
 * language to `ZoomableShot`, while `Video` and `Screenshots` read it themselves because they
 * build the paths. Full-size viewing goes through the zoom buttons and their `ZoomContext`.
 */
import { VolumeOff } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTextByKey } from '../words.ts'
import { TickedItem } from './cards.tsx'
import { icons } from './icons.ts'
import { fbrPoints, screenShots, videoSteps, webShots } from './lists.ts'
import {
  BrowserFrame,
  PhoneFrame,
  phoneBodyClass,
  useShotLanguage,
  ZoomableShot,
  ZoomButton,
} from './pictures.tsx'
import {
  buttonClasses,
  CallToAction,
  containerClass,
  FullWidthSection,
  paperSectionClass,
  SectionHeading,
  SectionLink,
  smallPrintClass,
} from './sections.tsx'
import { shotPath } from './shots.ts'

/* The sections that show the software in pictures and a video. */

const captionClass = 'mt-3 text-center text-[0.875rem] font-semibold'

export function TaxBills() {
  const getText = useTextByKey()
  // Built as an element because `SectionHeading` renders a badge as it is, without looking up a
  // key. `dir` keeps the text left-to-right on right-to-left pages too.
  const badge = (
    <>
      <icons.taxBill size={16} />
      <span dir="ltr">{getText('landing.fbr.badge')}</span>
    </>
  )
  // `as const` keeps the two names as literals that fit `PhoneShot`; a plain `string[]` would be
  // rejected. An entry 2 in `fbrPoints` leads to the text `landing.fbr.p2`.
  return (
    <FullWidthSection id="fbr" testid="landing-fbr" background={paperSectionClass}>
      <div className={containerClass}>
        <div className="mb-10 grid grid-cols-1 wide:grid-cols-[3fr_2fr] wide:items-center wide:gap-16">
          <SectionHeading badge={badge} title="landing.fbr.title" sub="landing.fbr.sub">
            <p className="mt-6 rounded-xl border-s-4 border-gold bg-gold-tint p-4 text-[0.9375rem]">
              {getText('landing.fbr.note')}
            </p>
          </SectionHeading>
          <div className="mx-auto grid w-full max-w-md grid-cols-2 gap-4">
            {(['bill', 'billcheck'] as const).map((shot) => (
              <figure key={shot}>
                <ZoomableShot shot={shot} />
                <figcaption className={captionClass}>{getText(`landing.shots.${shot}`)}</figcaption>
              </figure>
            ))}
          </div>
        </div>
        <ul className="grid grid-cols-1 gap-3 min-[640px]:grid-cols-2 wide:grid-cols-3">
          {fbrPoints.map((no) => (
            <TickedItem key={no} className="rounded-xl bg-ground p-4">
              {getText(`landing.fbr.p${no}`)}
            </TickedItem>
          ))}
        </ul>
      </div>
    </FullWidthSection>
  )
}

export function Video() {
  const getText = useTextByKey()
  // Chooses the poster only; the video file is the same for every language.
  const language = useShotLanguage()
  // `preload="none"` asks the browser not to fetch the video before it is played, so visitors
  // first see the poster. `phoneBodyClass` is used directly because `PhoneFrame` holds an `img`
  // and not a video. The steps are numbered by their position in `videoSteps`: index 0 shows as 1.
  return (
    <FullWidthSection id="video" testid="landing-video">
      <div
        className={`${containerClass} grid grid-cols-1 gap-10 wide:grid-cols-[20rem_1fr] wide:items-center wide:gap-24`}
      >
        <div>
          <SectionHeading title="landing.videoTitle" sub="landing.videoSub" />
          <ol className="grid grid-cols-1 gap-x-8 gap-y-5 min-[640px]:grid-cols-2">
            {videoSteps.map((key, index) => (
              <li key={key} className="flex gap-3.5">
                <span className="number grid size-8 shrink-0 place-items-center rounded-full bg-ink text-sm font-bold text-white">
                  {index + 1}
                </span>
                <div>
                  <p className="font-bold">{getText(`landing.vsteps.${key}.t`)}</p>
                  <p className={smallPrintClass}>{getText(`landing.vsteps.${key}.d`)}</p>
                </div>
              </li>
            ))}
          </ol>
          <div className="mt-9 flex flex-wrap gap-3 max-[640px]:*:grow">
            <CallToAction />
            <SectionLink to="guide" className={buttonClasses.plain}>
              <icons.book size={20} />
              {getText('landing.guideLink')}
            </SectionLink>
          </div>
        </div>
        <figure className="mx-auto w-68 max-w-full wide:order-first wide:w-full">
          <div className={`rounded-[2.5rem] border-[9px] shadow-2xl ${phoneBodyClass}`}>
            <video
              controls
              muted
              playsInline
              preload="none"
              poster={shotPath('sale', language)}
              className="aspect-[9/19.5] w-full object-cover"
            >
              <source src="/landing/demo.webm" type="video/webm" />
            </video>
          </div>
          <figcaption className={`${captionClass} flex items-center justify-center gap-2 text-muted`}>
            <VolumeOff size={16} />
            {getText('landing.videoHint')}
          </figcaption>
        </figure>
      </div>
    </FullWidthSection>
  )
}

export function Screenshots() {
  const getText = useTextByKey()
  const language = useShotLanguage()
  // The button and the frame inside it get the same path, so the zoom shows the file that is
  // already on the page. With `true`, the path gets the prefix `web-`: `home` in Urdu becomes
  // `/landing/web-home-ur.webp`. A name used in both strips shares one caption text.
  return (
    <>
      <PictureStrip
        id="screens"
        title="landing.shotsTitle"
        sub="landing.shotsSub"
        background={paperSectionClass}
      >
        {screenShots.map((shot) => (
          <figure key={shot} className="w-52 shrink-0 snap-center">
            <ZoomButton src={shotPath(shot, language)}>
              <PhoneFrame src={shotPath(shot, language)} small />
            </ZoomButton>
            <figcaption className={captionClass}>{getText(`landing.shots.${shot}`)}</figcaption>
          </figure>
        ))}
      </PictureStrip>
      {/* `true`: the screenshots show a laptop's browser instead of a phone. */}
      <PictureStrip id="web" title="landing.webTitle" sub="landing.webSub">
        {webShots.map((shot) => (
          <figure key={shot} className="w-[92vw] max-w-[620px] shrink-0 snap-center">
            <ZoomButton src={shotPath(shot, language, true)}>
              <BrowserFrame src={shotPath(shot, language, true)} />
            </ZoomButton>
            <figcaption className={captionClass}>{getText(`landing.shots.${shot}`)}</figcaption>
          </figure>
        ))}
      </PictureStrip>
    </>
  )
}

interface StripProps {
  id: string
  /**
   * A text key, like `sub`; `SectionHeading` looks both up.
   */
  title: string
  sub: string
  /**
   * May be left out: `undefined` makes `FullWidthSection` use its empty default.
   */
  background?: string
  /**
   * The side padding of the row lines its start up with the heading: half of the container's 72rem
   * less its padding of 1.25rem is 34.75rem. In a window 90rem wide this gives 45 - 34.75 =
   * 10.25rem, the same as (90 - 72) / 2 + 1.25. In narrow windows the minimum of 1.25rem applies.
   */
  children: ReactNode
}

/**
 * A row of pictures that scrolls sideways. It continues beyond the edge of the screen, so that visitors see that there is more.
 */
const PictureStrip = ({ id, title, sub, background, children }: StripProps) => (
  <FullWidthSection id={id} background={background}>
    <div className={containerClass}>
      <SectionHeading title={title} sub={sub} />
    </div>
    <div className="flex snap-x snap-mandatory gap-4 overflow-x-auto px-[max(1.25rem,calc(50%-34.75rem))] pt-1 pb-5 wide:gap-6">
      {children}
    </div>
  </FullWidthSection>
)
