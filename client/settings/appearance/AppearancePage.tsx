/*
 * Shows the appearance settings as groups of toggle buttons, with a button that restores the
 * defaults. The settings live in the `useAppearance` store, not in the components: a click writes
 * one field to it, and the components that read it render again with the new choice marked. The
 * lists of choices stand below the components that use them. This works because they are read on
 * rendering, after the whole module has run.
 */
import { Check, Monitor, Moon, Sun } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, HelpButton, Section, Text } from '../../foundation/kit/index.ts'
import {
  type AppearanceSettings,
  accentColours,
  appearanceDefaults,
  useAppearance,
} from '../../foundation/look/appearance.ts'
import { usePageTitle } from '../../foundation/pageTitle.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { DesignPreview } from './DesignPreview.tsx'

/** Sets how the app looks on this device. Each choice takes effect immediately, on this page too. */
export function AppearancePage() {
  usePageTitle('look.title')
  const appearance = useAppearance()
  // Goes through the fields of the defaults, not of the store, because the store also holds
  // functions such as `reset` and `setLook`. One different field is enough: with only `theme` set
  // to 'dark', the reset button is enabled. Choosing the default theme again disables it.
  const isChanged = Object.entries(appearanceDefaults).some(
    ([field, value]) => appearance[field as keyof AppearanceSettings] !== value,
  )
  return (
    <div className="space-y-6">
      <header className="space-y-1">
        <div className="flex items-center gap-1.5">
          <h1>
            <Text text="look.title" size="xl" bold />
          </h1>
          <HelpButton term="look.page" />
        </div>
        <Text text="look.hint" tone="muted" />
      </header>
      <Choices field="theme" title="look.theme" choices={themes} columnsClass="grid-cols-3" />
      <Choices
        field="dashboardLayout"
        title="look.design"
        choices={designs}
        columnsClass="grid-cols-2 wide:grid-cols-4"
      />
      <Choices
        field="palette"
        title="look.palette"
        choices={palettes}
        columnsClass="grid-cols-2 wide:grid-cols-4"
      />
      <AccentColours />
      <div className="grid gap-6 wide:grid-cols-3">
        <Choices
          field="text"
          title="look.text"
          choices={textSizes}
          columnsClass="grid-cols-3 wide:grid-cols-2"
        />
        <Choices
          field="corners"
          title="look.corners"
          choices={corners}
          columnsClass="grid-cols-4 wide:grid-cols-2"
        />
        <Choices field="font" title="look.font" choices={fonts} columnsClass="grid-cols-4 wide:grid-cols-2" />
      </div>
      <div className="flex items-center gap-2">
        <Button
          type="button"
          variant="secondary"
          text="look.reset"
          disabled={!isChanged}
          onClick={appearance.reset}
        />
        <HelpButton term="look.reset" />
      </div>
    </div>
  )
}

/**
 * One option of a setting. `Field` ties the value to its setting, so that the compiler rejects a
 * value which that field can't hold.
 */
interface Choice<Field extends keyof AppearanceSettings> {
  value: AppearanceSettings[Field]
  label: TextKey
  hint?: TextKey
  /**
   * This is hidden from screen readers, so the label and the hint must describe the choice without
   * it.
   */
  sample: ReactNode
}

interface ChoicesProps<Field extends keyof AppearanceSettings> {
  field: Field
  /** Used as the title and as the help term. */
  title: TextKey & HelpTerm
  /**
   * The values in a list must differ. Each is the React key of its button, and two equal ones
   * would both look chosen.
   */
  choices: Choice<Field>[]
  /**
   * Takes complete class names. Tailwind finds classes by scanning the source text, so a name put
   * together from parts would get no styles.
   */
  columnsClass: string
}

/**
 * Keeps no state of its own. A click passes an object with a single field to `setLook`, for
 * example `{ palette: 'navy' }`, and the other settings keep their values.
 */
function Choices<Field extends keyof AppearanceSettings>({
  field,
  title,
  choices,
  columnsClass,
}: ChoicesProps<Field>) {
  const { pick } = useUiLanguage()
  const appearance = useAppearance()
  return (
    <Section title={title} help={title}>
      <div role="group" aria-label={pick(title)} className={`grid gap-2 ${columnsClass}`}>
        {choices.map(({ value, label, hint, sample }) => {
          const isChosen = appearance[field] === value
          return (
            <button
              key={value}
              type="button"
              aria-pressed={isChosen}
              onClick={() => appearance.setLook({ [field]: value })}
              // All choices have the same background, even the selected one. Otherwise the samples of colour could not be
              // compared.
              className={`relative flex min-w-0 flex-col items-center gap-1.5 rounded-card border-2 bg-surface px-1.5 py-3 hover:shade ${isChosen ? 'border-emerald-deep' : 'border-line'}`}
            >
              <span aria-hidden className="flex min-h-8 w-full items-center justify-center px-1">
                {sample}
              </span>
              <Text text={label} size={hint ? 'md' : 'sm'} align="center" bold />
              {hint && <Text text={hint} size="sm" align="center" tone="muted" />}
              {isChosen && (
                <span className="absolute -end-1.5 -top-1.5 grid size-5 place-items-center rounded-full bg-emerald text-white">
                  <Check size={13} strokeWidth={3} />
                </span>
              )}
            </button>
          )
        })}
      </div>
    </Section>
  )
}

/**
 * The first colour is repeated at the end, so that the gradient closes its circle without a
 * visible edge.
 */
const rainbowGradient = 'conic-gradient(#1E6B45, #2563EB, #6D28D9, #E11D48, #EA580C, #0D9488, #1E6B45)'

/**
 * Puts `auto` in front of the accent colours, with the rainbow as its swatch. The name of a colour
 * is the stored value, the React key and the end of the text key: `auto` is labelled by
 * `look.accents.auto`. A new accent colour therefore needs a text under its name.
 */
function AccentColours() {
  const { accent, setLook } = useAppearance()
  return (
    <Section title="look.accent" help="look.accent">
      <div className="flex flex-wrap gap-x-2 gap-y-3">
        {[{ name: 'auto' as const, swatch: rainbowGradient }, ...accentColours].map(({ name, swatch }) => {
          const isChosen = name === accent
          return (
            <button
              key={name}
              type="button"
              aria-pressed={isChosen}
              onClick={() => setLook({ accent: name })}
              className="flex min-w-18 flex-col items-center gap-2 rounded-control p-1"
            >
              <span
                style={{ background: swatch }}
                className={`grid size-11 place-items-center rounded-full text-white forced-color-adjust-none ring-ink ring-offset-ground ${isChosen ? 'ring-2 ring-offset-2' : ''}`}
              >
                {isChosen && <Check size={20} strokeWidth={3} />}
              </span>
              <Text
                text={`look.accents.${name}`}
                size="sm"
                tone={isChosen ? 'ink' : 'muted'}
                bold={isChosen}
              />
            </button>
          )
        })}
      </div>
    </Section>
  )
}

const themes: Choice<'theme'>[] = [
  { value: 'light', label: 'more.themeLight', sample: <Sun /> },
  { value: 'dark', label: 'more.themeDark', sample: <Moon /> },
  { value: 'system', label: 'more.themeSystem', sample: <Monitor /> },
]

/**
 * `as const` keeps the exact names, so that the compiler can check the text keys built from them:
 * 'tiles' gives `look.designs.tiles.name` and `look.designs.tiles.hint`.
 */
const designs = (['classic', 'tiles', 'simple', 'bold'] as const).map(
  (value): Choice<'dashboardLayout'> => ({
    value,
    label: `look.designs.${value}.name`,
    hint: `look.designs.${value}.hint`,
    sample: <DesignPreview design={value} />,
  }),
)

/**
 * Must be defined before `palettes`, which calls it while the module loads. The swatches share the
 * width equally. Their colours must differ within a strip, because each is also a React key.
 */
const colourStrip = (...swatches: string[]) => (
  <span className="flex h-8 w-full max-w-32 overflow-hidden rounded-md border border-line">
    {swatches.map((background) => (
      <span key={background} style={{ background }} className="flex-1" />
    ))}
  </span>
)
const palettes: Choice<'palette'>[] = [
  { value: 'modern', label: 'more.lookModern', sample: colourStrip('#0A2540', '#635BFF', '#F6F9FC') },
  { value: 'pro', label: 'more.lookPro', sample: colourStrip('#111827', '#0F766E', '#F5F6F8') },
  { value: 'navy', label: 'more.lookNavy', sample: colourStrip('#102040', '#15803D', '#B08942') },
  { value: 'colorful', label: 'more.lookColorful', sample: colourStrip('#1B1F24', '#1E6B45', '#C8A14F') },
]

/**
 * React takes the number as pixels, so the samples keep their sizes of 15, 18 and 21 whatever text
 * size is chosen.
 */
const letterSample = (fontSize: number) => (
  <span style={{ fontSize }} className="leading-none font-bold">
    Aa
  </span>
)
const textSizes: Choice<'text'>[] = [
  { value: 'normal', label: 'look.texts.normal', sample: letterSample(15) },
  { value: 'large', label: 'look.texts.large', sample: letterSample(18) },
  { value: 'xl', label: 'look.texts.xl', sample: letterSample(21) },
]

/**
 * The radius is in pixels too. At a root font size of 16 pixels the box is 44 wide and 32 high, so
 * a radius of 20 doesn't fit: two corners would need 40 of the 32 pixels. The browser scales them
 * down to 16, which makes the short sides half circles.
 */
const cornerSample = (borderRadius: number) => (
  <span style={{ borderRadius }} className="h-8 w-11 border-2 border-muted bg-ground" />
)
const corners: Choice<'corners'>[] = [
  { value: 'auto', label: 'look.cornerSet.auto', sample: cornerSample(12) },
  { value: 'round', label: 'look.cornerSet.round', sample: cornerSample(20) },
  { value: 'soft', label: 'look.cornerSet.soft', sample: cornerSample(10) },
  { value: 'square', label: 'look.cornerSet.square', sample: cornerSample(3) },
]

/**
 * Tailwind turns the underscore in `font-['Inter_Variable']` into a space, so the sample uses the
 * font family "Inter Variable".
 */
const fontSample = (fontClass: string) => <span className={`font-bold ${fontClass}`}>1,250</span>
const fonts: Choice<'font'>[] = [
  { value: 'auto', label: 'look.fonts.auto', sample: fontSample('font-sans') },
  { value: 'inter', label: 'look.fonts.inter', sample: fontSample("font-['Inter_Variable']") },
  { value: 'manrope', label: 'look.fonts.manrope', sample: fontSample("font-['Manrope_Variable']") },
  { value: 'system', label: 'look.fonts.system', sample: fontSample('font-[system-ui]') },
]
