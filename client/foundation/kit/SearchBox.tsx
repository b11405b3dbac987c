import { Search, X } from 'lucide-react'
import { useId } from 'react'
import { extractScannedImei } from '../../../contract/typed/imeis.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { isWideScreen } from '../look/wideScreen.ts'
import { ScanButton } from '../scan/index.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { onEnter } from './enter.ts'
import { HelpButton } from './HelpButton.tsx'

interface Props {
  value: string
  onChange: (text: string) => void
  placeholder: TextValue
  /** Adds a camera button that scans an IMEI, or barcodes of items. */
  scan?: boolean | 'items'
  /** The help term that the "?" button explains. */
  help?: HelpTerm
  /** The id of a label that says what is being chosen. */
  labelId?: string
}

/** The search field above a list. On a phone, it usually stays visible while the list scrolls. */
export function SearchBox({ value, onChange, placeholder, scan = false, help, labelId }: Props) {
  // Long Urdu placeholders would be cut off on a phone, so use a smaller font.
  const { ur, pick, cls, dir } = useUiLanguage()
  const id = useId()
  return (
    <div dir={dir} className="stays-on-top flex flex-wrap items-center gap-1.5">
      <div className="relative min-w-0 flex-1 basis-40">
        <Search
          size={20}
          className="pointer-events-none absolute start-4 top-1/2 -translate-y-1/2 text-muted"
        />
        <input
          id={id}
          type="text"
          inputMode="search"
          enterKeyHint="search"
          dir={value ? 'auto' : dir}
          value={value}
          placeholder={pick(placeholder)}
          aria-label={pick(placeholder)}
          aria-labelledby={labelId && `${labelId} ${id}`}
          onChange={({ target }) => {
            // Scroll up on a phone, or the keyboard would hide the results.
            if (!value && !isWideScreen()) target.scrollIntoView?.({ block: 'start' })
            // Remove the text around a pasted IMEI.
            onChange(extractScannedImei(target.value))
          }}
          // Enter must not submit the form around the search.
          onKeyDown={onEnter(() => {})}
          className={`min-h-12 w-full scroll-mt-3! rounded-control border border-edge bg-surface text-ink outline-none transition-colors placeholder:text-muted focus:border-emerald-deep focus:ring-2 focus:ring-emerald/25 ${value ? 'pe-12' : 'pe-2'} ${cls('lg')} ${ur ? 'ps-11 placeholder:text-[0.78em]' : 'ps-11 placeholder:text-sm'}`}
        />
        {value && (
          <button
            type="button"
            aria-label={pick('common.clearSearch')}
            title={pick('common.clearSearch')}
            data-testid="search-clear"
            onClick={() => onChange('')}
            className="absolute end-0.5 top-1/2 grid size-11 -translate-y-1/2 place-items-center rounded-full text-muted"
          >
            <X size={18} />
          </button>
        )}
      </div>
      {scan && <ScanButton size="sm" onImei={onChange} onCode={onChange} forItems={scan === 'items'} />}
      {help && <HelpButton term={help} />}
    </div>
  )
}
