import { KeyRound } from 'lucide-react'
import { defaultCodeWord, encodeWithWord } from '../../../contract/settings/price-code.ts'
import { TextField } from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ShopProps, useShopSettingsForm } from '../shop/cardForm.ts'
import { CardFields, SettingsCard } from '../shop/SettingsCard.tsx'

const extractLetters = (typedWord: string) => typedWord.replace(/[^A-Z]/g, '')

/** Sets the word whose ten letters stand for the digits of the cost on stickers. If it is empty, the built-in word is used. */
export function CodeWordCard({ shop }: ShopProps) {
  const { pick, cls } = useUiLanguage()
  const form = useShopSettingsForm(
    shop,
    ({ label_code_word }) => ({ typedWord: label_code_word ?? '' }),
    ({ typedWord }) => ({ label_code_word: extractLetters(typedWord) || null }),
  )
  const { typedWord } = form.fields
  const codeWord = extractLetters(typedWord)
  const isInvalid = typedWord !== '' && new Set(codeWord).size !== 10
  const example = encodeWithWord(45_000, codeWord.length === 10 ? codeWord : defaultCodeWord)
  return (
    <SettingsCard
      title="settings.codeWord"
      hint="settings.codeWordHint"
      help="settings.codeWord"
      tone="gold"
      icon={<KeyRound size={22} />}
    >
      <CardFields
        form={form}
        disabled={isInvalid || !(form.isChanged || form.isSaved)}
        testid="codeword-save"
      >
        <div className="space-y-2">
          <TextField
            label="settings.codeWordLabel"
            help="settings.codeWordInput"
            error={isInvalid ? 'settings.codeWordBad' : undefined}
            dir="ltr"
            autoComplete="off"
            autoCapitalize="characters"
            spellCheck={false}
            maxLength={10}
            className="tracking-[0.3em]"
            value={typedWord}
            onChange={(text) => form.change({ typedWord: text.toUpperCase().slice(0, 10) })}
          />
          {/* Not the field's `hint`, because an error message would replace it. */}
          <p data-testid="codeword-example" className={`text-muted ${cls('sm')}`}>
            {pick('settings.codeWordExample')}:{' '}
            <bdi dir="ltr" className="number">
              45000 = {example}
            </bdi>
          </p>
        </div>
      </CardFields>
    </SettingsCard>
  )
}
