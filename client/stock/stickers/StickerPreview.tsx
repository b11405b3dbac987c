/*
 * Shows one unit's sticker in a frame, with checkboxes for its fields and a print button. A
 * changed checkbox goes straight to `writeStickerPrefs`, which stores it on this device and calls
 * the listeners of `useStickerPrefs`. One of them is this component's own, so the new prefs come
 * back as state and give the frame a new path. Choices saved in the dialog arrive the same way.
 */
import { Printer, Tag } from 'lucide-react'
import type { FilePath } from '../../../contract/paths.ts'
import { usePagePreview, usePrinting } from '../../foundation/documents/index.ts'
import { Button, Card, ErrorNote, Text } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { StickerFields } from './StickerFields.tsx'
import { canPrint, stickerPath, useStickerPrefs, writeStickerPrefs } from './stickerPrefs.ts'

/**
 * Shows how the sticker of a unit will be printed. A new `version` loads the preview again. `onOpenDialog` opens the
 * `StickerDialog`.
 */
export function StickerPreview({
  deviceId,
  version,
  onOpenDialog,
}: {
  deviceId: string
  version?: string
  onOpenDialog: () => void
}) {
  const { prefs } = useStickerPrefs()
  const print = usePrinting()
  // The preview needs just one sticker, whatever number of copies is chosen. The print button
  // builds its own path from the unchanged prefs, so with 5 copies chosen it still prints 5.
  const singleStickerPath = stickerPath('devices', [deviceId], { ...prefs, copies: 1 })
  return (
    <Card title="dview.sticker" help="label.sheet" icon={<Tag size={22} />} tone="stock">
      <PreviewFrame path={`${singleStickerPath}&preview=1` as FilePath} version={version} />
      <Text text="dview.stickerFields" size="sm" tone="muted" />
      <StickerFields kind="devices" prefs={prefs} onChange={writeStickerPrefs} />
      <ErrorNote error={print.error} />
      <div className="grid grid-cols-2 gap-2">
        <Button
          type="button"
          size="md"
          text="label.print"
          icon={<Printer size={20} />}
          loading={print.isPending}
          disabled={!canPrint(prefs)}
          onClick={() => print.start(stickerPath('devices', [deviceId], prefs))}
        />
        <Button type="button" size="md" variant="secondary" text="dview.stickerMore" onClick={onOpenDialog} />
      </div>
    </Card>
  )
}

function PreviewFrame({ path, version }: { path: FilePath; version: string | undefined }) {
  const { pick } = useUiLanguage()
  // The iframe has no `src`, so its content depends on the hook, which gets the element through
  // `frame`. Its sandbox keeps the origin but lets no scripts run inside.
  const { frame, state } = usePagePreview(path, version)
  return (
    <div className="relative h-[170px] overflow-hidden rounded-control border border-line bg-white">
      <iframe
        ref={frame}
        title={pick('dview.sticker')}
        sandbox="allow-same-origin"
        // The frame only shows a picture, so the Tab key must skip it.
        tabIndex={-1}
        className="size-full"
      />
      {state === 'empty' && <span className="absolute inset-0 grid place-items-center text-black">…</span>}
    </div>
  )
}
