import { Printer, Tag } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import { useDocumentLanguage, usePrinting } from '../../foundation/documents/index.ts'
import { readPage, showPage } from '../../foundation/documents/page.ts'
import { Button, Card, ErrorNote, Text } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { canPrint, keepLabelPrefs, labelPath, useLabelPrefs } from './labelPrefs.ts'
import { StickerFields } from './StickerFields.tsx'

/** The sticker of one unit, as it will be printed. `onMore` opens the `StickerDialog`. */
export function StickerPreview({ deviceId, onMore }: { deviceId: string; onMore: () => void }) {
  const { prefs } = useLabelPrefs()
  const { lang } = useDocumentLanguage()
  const print = usePrinting()
  const one = labelPath('devices', [deviceId], { ...prefs, copies: 1 })
  return (
    <Card title="dview.sticker" help="label.sheet" icon={<Tag size={22} />} tone="stock">
      <Picture path={`${one}&preview=1&lang=${lang}` as FilePath} />
      <Text text="dview.stickerFields" size="sm" tone="muted" />
      <StickerFields kind="devices" prefs={prefs} onChange={keepLabelPrefs} />
      <ErrorNote error={print.error} />
      <div className="grid grid-cols-2 gap-2">
        <Button
          type="button"
          size="md"
          text="label.print"
          icon={<Printer size={20} />}
          loading={print.isPending}
          disabled={!canPrint(prefs)}
          onClick={() => print.start(labelPath('devices', [deviceId], prefs))}
        />
        <Button type="button" size="md" variant="secondary" text="dview.stickerMore" onClick={onMore} />
      </div>
    </Card>
  )
}

function Picture({ path }: { path: FilePath }) {
  const { pick } = useUiLanguage()
  const frame = useRef<HTMLIFrameElement>(null)
  const [isShown, setShown] = useState(false)
  useEffect(() => {
    let isWanted = true
    const show = (page: Document) => {
      if (!isWanted) return
      showPage(frame.current!.contentWindow!, page)
      setShown(true)
    }
    // Without an answer the last picture stays.
    const wait = setTimeout(() => readPage(path).then(show, () => {}), 250)
    return () => {
      isWanted = false
      clearTimeout(wait)
    }
  }, [path])
  return (
    <div className="relative h-[170px] overflow-hidden rounded-control border border-line bg-white">
      <iframe ref={frame} title={pick('dview.sticker')} sandbox="allow-same-origin" className="size-full" />
      {!isShown && <span className="absolute inset-0 grid place-items-center text-black">…</span>}
    </div>
  )
}
