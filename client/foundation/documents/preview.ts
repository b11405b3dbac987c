import { useEffect, useRef, useState } from 'react'
import type { FilePath } from '../../../contract/paths.ts'
import { useDocumentLanguage, withDocumentLanguage } from './language.ts'
import { readPage, showPage } from './page.ts'

/**
 * Shows a document in an `<iframe ref={frame} sandbox="allow-same-origin">`. Requests are debounced, and the last preview stays
 * until the new one arrives. Pass a new `version` to load the document again.
 */
export function usePagePreview(path: FilePath | null, version?: string) {
  const { chosen, shops } = useDocumentLanguage()
  const frame = useRef<HTMLIFrameElement>(null)
  const [state, setState] = useState<'empty' | 'shown' | 'failed'>('empty')
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another language or version, another page stands under the same path
  useEffect(() => {
    if (!path) return setState('empty')
    let isWanted = true
    const show = (page: Document) => {
      const target = frame.current?.contentWindow
      if (!isWanted || !target) return
      showPage(target, page)
      setState('shown')
    }
    // If the frame already shows a preview, keep it and report the error. If the frame is still empty, it stays empty.
    const fail = () => isWanted && setState((before) => (before === 'empty' ? before : 'failed'))
    const wait = setTimeout(() => readPage(withDocumentLanguage(path)).then(show, fail), 250)
    return () => {
      isWanted = false
      clearTimeout(wait)
    }
  }, [path, chosen, shops, version])
  return { frame, state }
}
