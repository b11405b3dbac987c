import { useState } from 'react'
import { PageHeader, SegmentedChoice } from '../../foundation/kit/index.ts'
import { EntryReader } from './EntryReader.tsx'
import { EntryWriter } from './EntryWriter.tsx'

const tabs = [
  { value: 'enter', text: 'wa.tabEnter' },
  { value: 'write', text: 'wa.tabWrite' },
] as const

/** Turns messages from the shop's WhatsApp groups into entries, and entries into messages. */
export function WhatsAppPage() {
  const [tab, setTab] = useState<'enter' | 'write'>('enter')
  return (
    <div className="space-y-4">
      <PageHeader title="wa.title" help="wa.page" />
      <SegmentedChoice options={tabs} value={tab} onChange={setTab} />
      {tab === 'enter' ? <EntryReader /> : <EntryWriter />}
    </div>
  )
}
