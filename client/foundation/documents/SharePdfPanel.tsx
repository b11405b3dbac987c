import { Download, Share2 } from 'lucide-react'
import { Button } from '../kit/index.ts'
import { DocLanguageToggle } from './DocLanguageToggle.tsx'
import type { DocumentRequest } from './files.ts'
import { makeDocumentPdf } from './pdf.ts'
import { printDocument } from './print.ts'
import { ShareNowButton, useDocumentShare } from './share.tsx'

interface Props extends DocumentRequest {
  /** The title in the device's share sheet. */
  title: string
  /** Whether the user can choose the document's language here. */
  picker?: boolean
}

/**
 * The buttons to save or share a receipt, sticker or sheet as PDF. `share.run` takes a name for the running action, and then what
 * to do with the file.
 */
export function SharePdfPanel({ path, name, title, picker: showsLanguageChoice = true }: Props) {
  const share = useDocumentShare(title)
  const createPdf = () => makeDocumentPdf(path, name)
  return (
    <div className="space-y-3">
      {showsLanguageChoice && <DocLanguageToggle path={path} />}
      <div className="flex gap-2">
        <Button
          type="button"
          variant="secondary"
          size="md"
          className="flex-1 basis-0"
          text={share.runningAction === 'download' ? 'docShare.making' : 'docShare.downloadPdf'}
          icon={<Download size={20} className="shrink-0" />}
          disabled={Boolean(share.runningAction)}
          onClick={() => share.run('download', 'download', createPdf, () => printDocument(path))}
        />
        <Button
          type="button"
          variant="secondary"
          size="md"
          className="flex-1 basis-0 border-emerald"
          text={share.runningAction === 'share' ? 'docShare.making' : 'docShare.sharePdf'}
          icon={<Share2 size={20} className="shrink-0" />}
          disabled={Boolean(share.runningAction)}
          onClick={() => share.run('share', 'share', createPdf)}
        />
      </div>
      <ShareNowButton share={share} />
    </div>
  )
}
