import { useIsMutating, useMutation } from '@tanstack/react-query'
import { IdCard } from 'lucide-react'
import { type ChangeEvent, useRef, useState } from 'react'
import { readPhotoWithAi } from '../../foundation/connection/files.ts'
import { useAiStatusQuery } from '../../foundation/connection/reads.ts'
import { Alert, Button, HelpButton, Text } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type CnicReading, isPast } from './parseCnicText.ts'

interface Props {
  onRead: (card: CnicReading) => void
  /** Receives the photo before its text is read. */
  onPhoto?: (photo: File) => void
  /** Explains what the photo fills in. Default: the name and the number. */
  hint?: TextValue
}

const readingMutationOptions = { mutationKey: ['cnic-photo'] }

/** Whether the photo of an identity card is being read. */
export const useIsReadingCnic = () => useIsMutating(readingMutationOptions) > 0

/** Takes a photo of the front of an identity card, reads the details, and passes them to `onRead`. */
export function CnicPhotoReader({ onRead, onPhoto, hint = 'cnicScan.hint' }: Props) {
  const { pick } = useUiLanguage()
  const canAskServer = useAiStatusQuery().data?.configured ?? false
  const inputRef = useRef<HTMLInputElement>(null)
  /** The progress of the reading, from 0 to 1. */
  const [progress, setProgress] = useState(0)
  /** `none`: neither a name nor a number was found on the photo. `expired`: the card is no longer valid. */
  const [problem, setProblem] = useState<'none' | 'failed' | 'expired'>()
  // Isolate the percentage. Otherwise Urdu text would move the percent sign to the other side.
  const progressText = `\u2066${Math.round(progress * 100)}%\u2069`

  const { mutate: readPhoto, isPending: isReading } = useMutation({
    ...readingMutationOptions,
    mutationFn: async (photo: File) =>
      (canAskServer && (await readOnServer(photo))) || (await readOnDevice(photo, setProgress)),
    onSuccess(card) {
      if (!card.cnic && !card.name) setProblem('none')
      else if (card.expired) setProblem('expired')
      onRead(card)
    },
    // The text recognition has failed, for example because it couldn't be loaded without internet. Another photo wouldn't help.
    onError: () => setProblem('failed'),
  })
  const handlePhoto = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const photo = target.files?.[0]
    // Reset the field. Otherwise choosing the same photo again would not trigger a change event.
    target.value = ''
    if (!photo) return
    setProblem(undefined)
    setProgress(0)
    onPhoto?.(photo)
    readPhoto(photo)
  }

  return (
    <div className="space-y-2">
      <Button
        type="button"
        variant="secondary"
        size="md"
        full
        icon={<IdCard size={22} className="shrink-0 text-emerald-deep" />}
        text={isReading ? { en: `${pick('cnicScan.reading')} ${progressText}` } : 'cnicScan.button'}
        disabled={isReading}
        onClick={() => inputRef.current!.click()}
      />
      <input
        ref={inputRef}
        type="file"
        accept="image/*"
        capture="environment"
        hidden
        data-testid="cnic-photo"
        onChange={handlePhoto}
      />
      {problem && <Alert kind={problem === 'expired' ? 'error' : 'info'} text={`cnicScan.${problem}`} />}
      {!problem && (
        // Hide the hint while a card is read, but keep its space, so that the fields below don't move.
        <div className={`flex items-center gap-1.5 ${isReading ? 'invisible' : ''}`}>
          <Text text={hint} size="sm" tone="muted" />
          <HelpButton term="purchase.cnicScan" size="sm" />
        </div>
      )}
    </div>
  )
}

/** Lets the server read the photo. Returns `undefined` if the server can't. */
async function readOnServer(photo: File): Promise<CnicReading | undefined> {
  const answer = await readPhotoWithAi(photo, 'cnic').catch(() => undefined)
  if (!answer) return
  const { father_name: fatherName, ...otherFields } = answer
  const card = { ...otherFields, fatherName, expired: isPast(answer.expiry ?? '') }
  return Object.fromEntries(Object.entries(card).filter(([, value]) => value !== null))
}

async function readOnDevice(photo: File, onProgress: (fraction: number) => void) {
  const { readCnicOnDevice } = await import('./readCnicOnDevice.ts')
  return readCnicOnDevice(photo, onProgress)
}
