import { useEffect } from 'react'
import { cancelAnnouncements } from '../text/screenReader.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

const kinds = {
  error: 'border-payable/30 bg-payable-tint text-payable',
  success: 'border-emerald/30 bg-emerald-tint text-emerald-deep',
  info: 'border-line bg-surface text-ink',
}

export function Alert({ text, kind = 'error' }: { text: TextValue; kind?: keyof typeof kinds }) {
  const { pick, cls, dir } = useUiLanguage()
  const message = pick(text)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed message is announced, too
  useEffect(cancelAnnouncements, [message])
  return (
    <div role="alert" dir={dir} className={`rounded-control border px-4 py-3 ${cls('md')} ${kinds[kind]}`}>
      {message}
    </div>
  )
}
