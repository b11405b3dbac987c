import { useEffect } from 'react'
import { useActiveShop } from './connection/session.ts'
import { stripInvisibleMarks } from './text/invisibleMarks.ts'
import { nameOf, type TextValue } from './text/translator.ts'
import { useUiLanguage } from './text/uiLanguage.ts'

/** Sets the title of the browser's tab: the name of the page, followed by `suffix`. Default: the name of the shop. */
export function usePageTitle(page: TextValue, suffix?: TextValue) {
  const { pick } = useUiLanguage()
  const shop = useActiveShop()
  const title = `${pick(page)} · ${pick(suffix ?? (shop ? nameOf(shop) : 'app.name'))}`
  useEffect(() => {
    document.title = stripInvisibleMarks(title)
  }, [title])
}
