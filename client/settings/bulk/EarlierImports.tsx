import { Undo2 } from 'lucide-react'
import { useState } from 'react'
import type { BulkImportRecord, BulkImportResult, BulkTakenBack } from '../../../contract/bulk.ts'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatDateTime, formatNumber } from '../../foundation/format/index.ts'
import {
  CardList,
  Facts,
  IconButton,
  ListRow,
  LoadState,
  Notice,
  Section,
  Text,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

const cutOff = {
  en: 'Cut off halfway. Import the same file again: the missing rows follow, and none is entered twice.',
  roman:
    'Beech mein ruk gaya. Wohi file dobara import karein: baqi rows aa jayengi, koi row do dafa nahi aayegi.',
  ur: 'بیچ میں رک گیا۔ وہی فائل دوبارہ امپورٹ کریں: باقی قطاریں آ جائیں گی، کوئی قطار دو دفعہ نہیں آئے گی۔',
}

const takeBack = { en: 'Take this import back', roman: 'Yeh import wapas lein', ur: 'یہ امپورٹ واپس لیں' }
const takeBackHint = {
  en: 'All that came in with this file goes out again: goods, bills, people and their opening balances. What was sold, paid or changed since stays. Then import the corrected file.',
  roman:
    'Is file se jo kuch aaya tha sab wapas nikal jayega: maal, bill, log aur un ke shuru ke balance. Jo baad mein bika, ada hua ya badla, woh rahega. Phir theek ki hui file import karein.',
  ur: 'اس فائل سے جو کچھ آیا تھا سب واپس نکل جائے گا: مال، بل، لوگ اور ان کے شروع کے بیلنس۔ جو بعد میں بکا، ادا ہوا یا بدلا، وہ رہے گا۔ پھر ٹھیک کی ہوئی فائل امپورٹ کریں۔',
}
const takenBack = { en: 'Taken back', roman: 'Wapas le liya', ur: 'واپس لے لیا' }
const someStays = {
  en: 'This stays, since something was done with it:',
  roman: 'Yeh rahega, kyunke baad mein is ke sath kuch hua:',
  ur: 'یہ رہے گا، کیونکہ بعد میں اس کے ساتھ کچھ ہوا:',
}

/** What was imported before. A wrong sheet is taken back here. */
export function EarlierImports({ lang }: { lang: DocumentLanguage }) {
  const { data: imports, error, refetch } = useShopQuery('/api/v1/bulk/imports')
  const [wrong, setWrong] = useState<BulkImportRecord>()
  const [answer, setAnswer] = useState<BulkTakenBack>()
  const undo = useShopMutation('POST', () => `/api/v1/bulk/imports/${wrong!.id}/undo?lang=${lang}`)
  if (imports ? !imports.length : !error) return null
  return (
    <Section title="bulk.history" help="more.bulk.history">
      {answer && answer.kept.length > 0 && (
        <Notice tone="receivable" title={someStays}>
          <ul className="max-h-60 list-disc space-y-1 overflow-y-auto ps-5">
            {[...new Set(answer.kept)].map((reason) => (
              <li key={reason}>{reason}</li>
            ))}
          </ul>
        </Notice>
      )}
      {imports ? (
        <CardList>
          {imports.map((record) => (
            <Import key={record.id} record={record} onTakeBack={() => setWrong(record)} />
          ))}
        </CardList>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
      <ConfirmDelete
        open={wrong !== undefined}
        onClose={() => setWrong(undefined)}
        title={takeBack}
        name={wrong?.file_name}
        hint={takeBackHint}
        onConfirm={async () => setAnswer(await undo.mutateAsync())}
      />
    </Section>
  )
}

function Import({ record, onTakeBack }: { record: BulkImportRecord; onTakeBack: () => void }) {
  const { pick } = useUiLanguage()
  const createdText = useCreatedText()
  const { kind, file_name, at, by, created, rows_ok, is_cut_off, taken_back_at, can_take_back } = record
  return (
    <ListRow
      whole
      voided={taken_back_at !== null && !can_take_back}
      title={<Facts>{[pick(`bulk.kind.${kind}`), file_name]}</Facts>}
      sub={
        <>
          <Facts>
            {[
              formatDateTime(at),
              by,
              createdText(created) || `${formatNumber(rows_ok)} ${pick('bulk.rows')}`,
              taken_back_at && `${pick(takenBack)} \u2068${formatDateTime(taken_back_at)}\u2069`,
            ]}
          </Facts>
          {is_cut_off && <Text text={cutOff} size="sm" tone="payable" />}
        </>
      }
      actions={
        can_take_back && (
          <IconButton icon={<Undo2 size={17} />} label={takeBack} tone="text-payable" onClick={onTakeBack} />
        )
      }
    />
  )
}

/** Each count above zero, with its name. */
export function useCreatedText() {
  const { pick } = useUiLanguage()
  return (created: BulkImportResult['created']) =>
    (Object.keys(created) as (keyof typeof created)[])
      .filter((name) => created[name] > 0)
      .map((name) => `${formatNumber(created[name])} ${pick(`bulk.created.${name}`, created[name])}`)
      .join(' · ')
}
