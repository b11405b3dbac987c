import { useMutation } from '@tanstack/react-query'
import { Camera, ClipboardPaste, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { isImei, luhnValid } from '../../../contract/stock/values.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { Alert, ChipButton, Column, Columns, Section, Text, TextArea } from '../../foundation/kit/index.ts'
import { decodeImageFile } from '../../foundation/scan/decode.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'
import { EnterEntry } from './EnterEntry.tsx'
import { DirectionChoice, KindChoice } from './KindChoice.tsx'
import { useNamedUnits } from './lookups.ts'
import { type EntryKind, type EntryValues, isTrade } from './message.ts'
import { parseEntryMessage } from './parse.ts'
import { ReadFields, ReadPhones } from './WhatWasRead.tsx'

/** Reads a pasted message, shows the result, and opens the matching form with these values. */
export function EntryReader() {
  const [text, setText] = useState('')
  const [photoImeis, setPhotoImeis] = useState<string[]>([])
  const { mobiles } = useTradeLines()
  const [chosenKind, setChosenKind] = useState<EntryKind>()
  const [chosenDir, setChosenDir] = useState<EntryValues['lendDir']>()
  /** The message whose payment was saved. */
  const [saved, setSaved] = useState<string>()
  const camera = useRef<HTMLInputElement>(null)
  const photo = useMutation({
    networkMode: 'always',
    mutationFn: readImeis,
    onSuccess: (imeis) => setPhotoImeis((before) => [...before, ...imeis]),
  })

  const parsed = parseEntryMessage(text, chosenKind)
  const entry = {
    ...parsed,
    lendDir: parsed.lendDir ?? chosenDir,
    imeis: [...new Set([...parsed.imeis, ...photoImeis])],
  }
  const units = useNamedUnits(entry.imeis)
  const hasEntry = text.trim() !== '' || photoImeis.length > 0

  const changeText = (changed: string) => {
    setText(changed)
    setChosenKind(undefined)
    setChosenDir(undefined)
    setSaved(undefined)
  }
  const clear = () => {
    changeText('')
    setPhotoImeis([])
    photo.reset()
  }
  // Reading the clipboard needs HTTPS and the user's permission. Without them, he can still paste into the text field.
  const paste = () => navigator.clipboard?.readText().then(changeText, () => {})
  return (
    <Columns>
      <Column stays>
        <TextArea
          label="wa.pasteTitle"
          help="wa.enter"
          rows={8}
          dir={text ? 'auto' : 'ltr'}
          className="min-h-52"
          placeholder={currentTranslator()('wa.pastePh')}
          value={text}
          onChange={changeText}
        />
        <div className="flex flex-wrap gap-2">
          <ChipButton icon={<ClipboardPaste size={18} />} text="wa.paste" onClick={paste} />
          {mobiles && (
            <ChipButton
              icon={<Camera size={18} />}
              text="wa.photoImei"
              disabled={photo.isPending}
              onClick={() => camera.current!.click()}
            />
          )}
          {(text || hasEntry) && <ChipButton icon={<X size={18} />} text="wa.clear" onClick={clear} />}
          <input
            ref={camera}
            hidden
            type="file"
            accept="image/*"
            onChange={({ target }) => {
              if (target.files?.[0]) photo.mutate(target.files[0])
              // Clear the field, so that the same photo can be chosen again.
              target.value = ''
            }}
          />
        </div>
        {photo.data?.length === 0 && <Alert text="wa.photoNone" />}
      </Column>
      {hasEntry && (
        <Column>
          <Section title="wa.whatEntry">
            <KindChoice value={entry.kind ?? undefined} onChange={setChosenKind} />
            {entry.kind === 'lending' && !parsed.lendDir && (
              <div data-part="lendDir">
                <DirectionChoice value={chosenDir} onChange={setChosenDir} />
              </div>
            )}
            {(!entry.kind || (entry.kind === 'lending' && !entry.lendDir)) && (
              <Text text="wa.noKind" size="sm" bold />
            )}
            <ReadFields entry={entry} units={units} />
          </Section>
          {isTrade(entry.kind) && <ReadPhones entry={entry} units={units} />}
          {/* The `key` keeps the person whom the user has chosen, until the message names somebody else. */}
          <EnterEntry
            key={`${entry.phone} ${entry.person}`}
            entry={entry}
            units={units}
            isSaved={saved === text}
            onSaved={() => setSaved(text)}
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
