import { IdCard } from 'lucide-react'
import { type ChangeEvent, useRef, useState } from 'react'
import { readPhotoWithAi } from '../../foundation/connection/files.ts'
import { useAiStatusQuery } from '../../foundation/connection/reads.ts'
import { Alert, Button, HelpButton, Text } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type CnicReading, isPast } from './parseCnicText.ts'

interface Props {
  onRead: (reading: CnicReading, photo: File) => void
}

/** Takes a photo of the front of an identity card and gives what stands on it. */
export function CnicPhotoReader({ onRead }: Props) {
  const { pick } = useUiLanguage()
  const canAskServer = useAiStatusQuery().data?.reads_photos ?? false
  const input = useRef<HTMLInputElement>(null)
  /** From 0 to 1 while a card is being read. */
  const [progress, setProgress] = useState<number>()
  const [note, setNote] = useState<'none' | 'expired'>()
  const isReading = progress !== undefined
  // Held together, or Urdu would turn the sign to the other side.
  const percent = `\u2066${Math.round((progress ?? 0) * 100)}%\u2069`

  const read = async (photo: File) => {
    const reading = (canAskServer && (await askServer(photo))) || (await readHere(photo, setProgress))
    if (!reading.cnic && !reading.name) setNote('none')
    else if (reading.expired) setNote('expired')
    onRead(reading, photo)
  }
  const photoChosen = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    const photo = target.files?.[0]
    if (!photo) return
    setNote(undefined)
    setProgress(0)
    await read(photo).catch(() => setNote('none'))
    setProgress(undefined)
    // Or choosing the same photo again would change nothing.
    target.value = ''
  }

  return (
    <div className="space-y-2">
      <Button
        type="button"
        variant="secondary"
        size="md"
        full
        icon={<IdCard size={22} className="shrink-0 text-emerald-deep" />}
        text={isReading ? { en: `${pick('cnicScan.reading')} ${percent}` } : 'cnicScan.button'}
        disabled={isReading}
        onClick={() => input.current!.click()}
      />
      <input
        ref={input}
        type="file"
        accept="image/*"
        capture="environment"
        hidden
        data-testid="cnic-photo"
        onChange={photoChosen}
      />
      {note && <Alert kind={note === 'expired' ? 'error' : 'info'} text={`cnicScan.${note}`} />}
      {!note && (
        // Only unseen while a card is read: the fields below keep their place.
        <div className={`flex items-center gap-1.5 ${isReading ? 'invisible' : ''}`}>
          <Text text="cnicScan.hint" size="sm" tone="muted" />
          <HelpButton term="purchase.cnicScan" size="sm" />
        </div>
      )}
    </div>
  )
}

/** What the server reads; nothing when it can't. */
async function askServer(photo: File): Promise<CnicReading | undefined> {
  const answer = await readPhotoWithAi(photo, 'cnic').catch(() => undefined)
  if (!answer) return
  const { father_name: fatherName, ...same } = answer
  const reading = { ...same, fatherName, expired: isPast(answer.expiry ?? '') }
  return Object.fromEntries(Object.entries(reading).filter(([, value]) => value !== null))
}

async function readHere(photo: File, onProgress: (share: number) => void) {
  const { readCnicOnDevice } = await import('./readCnicOnDevice.ts')
  return readCnicOnDevice(photo, onProgress)
}
