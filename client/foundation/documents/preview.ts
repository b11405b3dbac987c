import { useEffect, useRef, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import { useDocumentLanguage, withDocumentLanguage } from './language.ts'
import { readPage, showPage } from './page.ts'

/**
 * Shows a document in an `<iframe ref={frame} sandbox="allow-same-origin">`. Requests are debounced, and the last preview stays
 * until the new one arrives. Pass a new `version` to load the document again.
 */
export function usePagePreview(path: FilePath | null, version?: string) {
  const { chosenLanguage, shopLanguage } = useDocumentLanguage()
  const frame = useRef<HTMLIFrameElement>(null)
  const [state, setState] = useState<'empty' | 'shown' | 'failed'>('empty')
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new language or version changes the page, but not its path
  useEffect(() => {
    if (!path) return setState('empty')
    let isCurrent = true
    const showPreview = (page: Document) => {
      const target = frame.current?.contentWindow
      if (!isCurrent || !target) return
      showPage(target, page)
      setState('shown')
    }
    // If the frame already shows a preview, keep it and report the error. If the frame is still empty, it stays empty.
    const reportFailure = () =>
      isCurrent && setState((previousState) => (previousState === 'empty' ? previousState : 'failed'))
    const timer = setTimeout(() => readPage(withDocumentLanguage(path)).then(showPreview, reportFailure), 250)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [path, chosenLanguage, shopLanguage, version])
  return { frame, state }
}
