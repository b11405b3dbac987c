import { useMutation } from '@tanstack/react-query'
import { Camera, ClipboardPaste, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { isImei, luhnValid } from '../../../contract/stock/values.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { Alert, ChipButton, Column, Columns, Section, Text, TextArea } from '../../foundation/kit/index.ts'
import { decodeImageFile } from '../../foundation/scan/decode.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import type { PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { EntryFields, EntryPhones } from './EntryDetails.tsx'
import { DirectionChoice, KindChoice } from './KindChoice.tsx'
import { useUnitsInMessage } from './lookups.ts'
import { type EntryKind, type EntryValues, isSaleOrPurchase } from './message.ts'
import { OpenEntryForm } from './OpenEntryForm.tsx'
import { parseEntryMessage } from './parse.ts'

/** Reads a pasted message, shows the result, and opens the matching form with these values. */
export function EntryReader() {
  const [message, setMessage] = useState('')
  const [photoImeis, setPhotoImeis] = useState<string[]>([])
  const { mobiles: sellsMobiles } = useTradeLines()
  const [chosenKind, setChosenKind] = useState<EntryKind>()
  const [chosenDirection, setChosenDirection] = useState<EntryValues['lendDir']>()
  const [chosenMethod, setChosenMethod] = useState<PaymentDraft['method']>()
  /** The message whose payment was saved. */
  const [savedMessage, setSavedMessage] = useState<string>()
  const photoInputRef = useRef<HTMLInputElement>(null)
  const photoMutation = useMutation({
    networkMode: 'always',
    mutationFn: readImeis,
    onSuccess: (imeis) => setPhotoImeis((previousImeis) => [...previousImeis, ...imeis]),
  })

  const parsedEntry = parseEntryMessage(message, chosenKind)
  const entry = {
    ...parsedEntry,
    lendDir: chosenDirection ?? parsedEntry.lendDir,
    imeis: [...new Set([...parsedEntry.imeis, ...photoImeis])],
  }
  const units = useUnitsInMessage(entry.imeis)
  const hasEntry = message.trim() !== '' || photoImeis.length > 0

  const changeMessage = (newText: string) => {
    setMessage(newText)
    setChosenKind(undefined)
    setChosenDirection(undefined)
    setChosenMethod(undefined)
    setSavedMessage(undefined)
  }
  const clear = () => {
    changeMessage('')
    setPhotoImeis([])
    photoMutation.reset()
  }
  // Reading the clipboard needs HTTPS and the user's permission. Without them, he can still paste into the text field.
  const paste = () => navigator.clipboard?.readText().then(changeMessage, () => {})
  return (
    <Columns>
      <Column isSticky>
        <TextArea
          label="wa.pasteTitle"
          help="wa.enter"
          rows={8}
          dir={message ? 'auto' : 'ltr'}
          className="min-h-52"
          placeholder={currentTranslator()('wa.pastePh')}
          value={message}
          onChange={changeMessage}
        />
        <div className="flex flex-wrap gap-2">
          <ChipButton icon={<ClipboardPaste size={18} />} text="wa.paste" onClick={paste} />
          {sellsMobiles && (
            <ChipButton
              icon={<Camera size={18} />}
              text="wa.photoImei"
              disabled={photoMutation.isPending}
              onClick={() => photoInputRef.current!.click()}
            />
          )}
          {(message || hasEntry) && <ChipButton icon={<X size={18} />} text="wa.clear" onClick={clear} />}
          <input
            ref={photoInputRef}
            hidden
            type="file"
            accept="image/*"
            onChange={({ target }) => {
              if (target.files?.[0]) photoMutation.mutate(target.files[0])
              // Clear the field, so that the same photo can be chosen again.
              target.value = ''
            }}
          />
        </div>
        {photoMutation.data?.length === 0 && <Alert text="wa.photoNone" />}
      </Column>
      {hasEntry && (
        <Column>
          <Section title="wa.whatEntry">
            <KindChoice value={entry.kind ?? 'sale'} onChange={setChosenKind} />
            {entry.kind === 'lending' && !parsedEntry.lendDir && (
              <div data-part="lendDir">
                <DirectionChoice value={entry.lendDir} onChange={setChosenDirection} />
              </div>
            )}
            {(!entry.kind || (entry.kind === 'lending' && !entry.lendDir)) && (
              <Text text="wa.noKind" size="sm" bold />
            )}
            <EntryFields entry={entry} units={units} />
          </Section>
          {(entry.kind ? isSaleOrPurchase(entry.kind) : entry.imeis.length > 0) && (
            <EntryPhones entry={entry} units={units} />
          )}
          {/* The `key` keeps the person whom the user has chosen, until the message names somebody else. */}
          <OpenEntryForm
            key={`${entry.phone} ${entry.person}`}
            entry={entry}
            units={units}
            chosenMethod={chosenMethod}
            onChooseMethod={setChosenMethod}
            isSaved={savedMessage === message}
            onSaved={() => setSavedMessage(message)}
          />
        </Column>
      )}
    </Columns>
  )
}

async function readImeis(photo: File) {
  const codes = await decodeImageFile(photo).catch((): string[] => [])
  return codes.filter((code) => isImei(code) && luhnValid(code))
}
