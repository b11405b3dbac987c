import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { ConfirmDelete } from '../corrections/ConfirmDelete.tsx'
import { formatDateTime } from '../format/dates.ts'
import { Button, EmptyNote, Form, OwnerPinField, Text } from '../kit/index.ts'
import { deleted, speak } from '../text/spoken.ts'
import { fill, type TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useOnline } from './online.ts'
import { awaitsPin, type OutboxItem, useOutbox } from './outbox.ts'
import { rightsTo, sendOutboxItem } from './sendOutbox.ts'

/** What waits on this device: whose it is, why it still waits, and what can be done about it. */
export function WaitingList({ items }: { items: OutboxItem[] }) {
  if (!items.length) return <EmptyNote text="offline.empty" />
  return (
    <>
      {items.every(goesByItself) && <Text text="offline.listHint" tone="muted" />}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: where nothing can be tapped, the keyboard still has to scroll it */}
      <ul tabIndex={0} className="mt-3 space-y-3">
        {items.map((item) => (
          <WaitingCard key={item.id} item={item} />
        ))}
      </ul>
    </>
  )
}

/** A refused one waits for somebody, and so does another user's. */
const goesByItself = (item: OutboxItem) => {
  const { isOwn, inShop } = rightsTo(item)
  return item.error === null && isOwn && inShop
}

const otherShop: TextValue = {
  en: 'Waits until someone of that shop logs in here',
  roman: 'Us dukaan ka koi yahan login kare to chala jayega',
  ur: 'اس دکان کا کوئی یہاں لاگ اِن کرے گا تو چلا جائے گا',
}
const ofColleague: TextValue = {
  en: 'Made by {{name}}. It goes in that name: when {{name}} logs in here, or when an owner or manager sends it.',
  roman:
    '{{name}} ne banaya. Isi naam se jayega: jab {{name}} yahan login kare, ya maalik ya manager bhej de.',
  ur: '{{name}} نے بنایا۔ اسی نام سے جائے گا: جب {{name}} یہاں لاگ اِن کرے، یا مالک یا منیجر بھیج دے۔',
}
const ofOwner: TextValue = {
  en: 'Made by {{name}}. It goes when {{name}} logs in here.',
  roman: '{{name}} ne banaya. Jab {{name}} yahan login kare to chala jayega.',
  ur: '{{name}} نے بنایا۔ جب {{name}} یہاں لاگ اِن کرے تو چلا جائے گا۔',
}
/** Earlier versions noted no name. */
const ofAnother: TextValue = {
  en: 'Made by another user. It goes in his name: when he logs in here, or when an owner or manager sends it.',
  roman: 'Kisi aur ne banaya. Usi ke naam se jayega: jab woh yahan login kare, ya maalik ya manager bhej de.',
  ur: 'کسی اور نے بنایا۔ اسی کے نام سے جائے گا: جب وہ یہاں لاگ اِن کرے، یا مالک یا منیجر بھیج دے۔',
}
const ofUnknown: TextValue = {
  en: 'It is not known who made this. An owner or manager can send it in his own name.',
  roman: 'Maloom nahi yeh kis ne banaya. Maalik ya manager isay apne naam se bhej sakta hai.',
  ur: 'معلوم نہیں یہ کس نے بنایا۔ مالک یا منیجر اسے اپنے نام سے بھیج سکتا ہے۔',
}
/** The server may have booked it, and only its answer got lost. */
const deleteUnanswered: TextValue = {
  en: 'Delete this? The server has not confirmed it. If the internet dropped while it was being saved, it may be saved there already: look before you enter it again.',
  roman:
    'Delete kar dein? Server ne is ki tasdeeq nahi ki. Save hote waqt internet gaya tha to ho sakta hai yeh wahan save ho chuka ho: dobara likhne se pehle dekh lein.',
  ur: 'ڈیلیٹ کر دیں؟ سرور نے اس کی تصدیق نہیں کی۔ محفوظ ہوتے وقت انٹرنیٹ گیا تھا تو ہو سکتا ہے یہ وہاں محفوظ ہو چکا ہو: دوبارہ لکھنے سے پہلے دیکھ لیں۔',
}
const deleteRefused: TextValue = {
  en: 'Delete this? The server refused it, so nothing of it is saved there.',
  roman: 'Delete kar dein? Server ne yeh qabool nahi kiya, wahan is ka kuch save nahi hua.',
  ur: 'ڈیلیٹ کر دیں؟ سرور نے یہ قبول نہیں کیا، وہاں اس کا کچھ محفوظ نہیں ہوا۔',
}
const sendNow: TextValue = { en: 'Send now', roman: 'Abhi bhejein', ur: 'ابھی بھیجیں' }

function WaitingCard({ item }: { item: OutboxItem }) {
  const { cls, pick } = useUiLanguage()
  const cache = useQueryClient()
  const online = useOnline()
  const { sending, remove } = useOutbox()
  const [asking, setAsking] = useState(false)
  const { inShop, isOwn, maySend, mayDelete } = rightsTo(item)
  const wantsPin = maySend && awaitsPin(item)
  const isRefused = item.error !== null

  return (
    <li className="rounded-card border border-line p-4">
      <p dir="auto" className={`font-bold ${cls('md')}`}>
        {item.label}
      </p>
      <p className="number w-fit text-sm text-muted">{formatDateTime(item.createdAt)}</p>
      {!isOwn && inShop && <Text text={whose(item, pick)} size="sm" className="mt-1" />}
      {isRefused && (
        <>
          <Text text={{ en: item.error, ur: item.errorUr }} size="sm" tone="payable" className="mt-1" />
          {!wantsPin && <Text text={wayOut(item)} size="sm" className="mt-1" />}
        </>
      )}
      {!isRefused && (isOwn || !inShop) && (
        <Text
          text={!inShop ? otherShop : online ? 'offline.waiting' : 'offline.waitingNet'}
          size="sm"
          tone="muted"
          className="mt-1"
        />
      )}
      {wantsPin && <OwnersWord item={item} />}
      <div className="mt-3 flex gap-2">
        {maySend && !wantsPin && (isRefused || !isOwn) && (
          <Button
            type="button"
            size="sm"
            text={isRefused ? 'offline.retry' : sendNow}
            loading={sending}
            onClick={() => sendOutboxItem(cache, { id: item.id })}
          />
        )}
        {mayDelete && (
          <Button
            type="button"
            size="sm"
            variant="secondary"
            text="crud.delete"
            onClick={() => setAsking(true)}
          />
        )}
      </div>
      <ConfirmDelete
        open={asking}
        onClose={() => setAsking(false)}
        name={item.label}
        hint={isRefused ? deleteRefused : deleteUnanswered}
        onConfirm={async () => {
          remove(item.id)
          speak(deleted)
        }}
      />
    </li>
  )
}

const whose = ({ userId, userName, byOwner }: OutboxItem, pick: (text: TextValue) => string): TextValue => {
  if (userName) return { en: fill(pick(byOwner ? ofOwner : ofColleague), { name: userName }) }
  return userId ? ofAnother : ofUnknown
}

/** The PIN goes along with the sale, and is kept nowhere. */
function OwnersWord({ item: { id, refusal } }: { item: OutboxItem }) {
  const cache = useQueryClient()
  const sending = useOutbox((outbox) => outbox.sending)
  const [pin, setPin] = useState('')
  return (
    <div className="mt-3">
      <Form focus={false} onSubmit={() => sendOutboxItem(cache, { id, pin })}>
        <OwnerPinField
          autoFocus={false}
          help="sale.ownerPin"
          wasWrong={refusal === 'pin_wrong'}
          value={pin}
          onChange={setPin}
        />
        <Button
          text="confirm.withPin"
          size="sm"
          missing={pin.length < 4 ? 'confirm.ownerPin' : undefined}
          loading={sending}
        />
      </Form>
    </div>
  )
}

const priceNotAllowed: TextValue = {
  en: 'Ask an owner or manager to enter this sale himself at this price. Then delete it here.',
  roman:
    'Maalik ya manager se kahein ke yeh sale is qeemat par khud darj kare. Phir yahan se delete kar dein.',
  ur: 'مالک یا منیجر سے کہیں کہ یہ سیل اس قیمت پر خود درج کرے۔ پھر یہاں سے ڈیلیٹ کر دیں۔',
}
const putRight: TextValue = {
  en: 'Put this right, then try again. If it has been entered anew since, delete it here.',
  roman:
    'Yeh theek karein, phir dobara koshish karein. Agar dobara darj ho chuka hai to yahan se delete kar dein.',
  ur: 'یہ ٹھیک کریں، پھر دوبارہ کوشش کریں۔ اگر دوبارہ درج ہو چکا ہے تو یہاں سے ڈیلیٹ کر دیں۔',
}
const wayOut = ({ refusal }: OutboxItem) => (refusal === 'approval_required' ? priceNotAllowed : putRight)
