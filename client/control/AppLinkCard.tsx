/*
 * Offers the download link of the Android app on a card with three buttons: a direct download, a
 * WhatsApp message and a share button. The share button tries the phone's own share function
 * first, then the browser's share sheet, and copies the link if neither exists. Only the copy
 * changes the button's icon and text, because a share sheet gives its own feedback.
 */
import { Check, Share2, Smartphone } from 'lucide-react'
import { useEffect, useState } from 'react'
import { whatsappLink } from '../foundation/format/index.ts'
import { Button, ButtonLink, Card, Text } from '../foundation/kit/index.ts'
import { isNativeApp, shareLinkFromPhone } from '../foundation/native.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { appDownloadLink, useHasAndroidApp } from './handover.ts'

export function AppLinkCard() {
  const { pick } = useUiLanguage()
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    // The copied state lasts 2.5 seconds. If the card unmounts earlier, the cleanup cancels the
    // timer; `clearTimeout` accepts `undefined`, so the case without a timer needs no check.
    const timer = isCopied ? setTimeout(() => setCopied(false), 2_500) : undefined
    return () => clearTimeout(timer)
  }, [isCopied])
  // This exit stands below the other hooks, because React needs the same hooks in the same order
  // on every render.
  if (!useHasAndroidApp()) return null

  const message = `${pick('appLink.message')}\n${appDownloadLink}`
  const share = async () => {
    if (isNativeApp()) return shareLinkFromPhone({ title: 'Veltora', text: message, url: appDownloadLink })
    // The message already ends with the link, so it isn't passed a second time as `url`.
    if (navigator.share) return navigator.share({ title: 'Veltora', text: message })
    await navigator.clipboard.writeText(appDownloadLink)
    setCopied(true)
  }
  const buttonProps = { variant: 'secondary', size: 'md' } as const
  return (
    <Card title="appLink.title" icon={<Smartphone />} help="admin.appLink">
      <p dir="ltr" className="truncate text-sm">
        {appDownloadLink}
      </p>
      <Text text="appLink.hint" size="sm" tone="muted" />
      <div className="grid grid-cols-3 gap-2 *:px-1">
        <ButtonLink {...buttonProps} text="appLink.download" href={appDownloadLink} download />
        <ButtonLink {...buttonProps} text={{ en: 'WhatsApp' }} href={whatsappLink(null, message)} />
        <Button
          {...buttonProps}
          type="button"
          icon={isCopied ? <Check size={18} /> : <Share2 size={18} />}
          text={isCopied ? 'appLink.copied' : 'appLink.share'}
          // Ignore the error that the browser reports if the user closes the share sheet without a choice.
          onClick={() => share().catch(() => {})}
        />
      </div>
    </Card>
  )
}
