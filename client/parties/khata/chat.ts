import type { NotificationMessage } from '../../../contract/settings/messages.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { showWaiting } from '../../foundation/documents/page.ts'
import { isNativeApp, openInPhoneBrowser } from '../../foundation/native.ts'

interface Chat {
  /** Goes to the chat of a message and marks the message as sent. False: nothing opened, and the user needs its link. */
  show(message: NotificationMessage): Promise<boolean>
  close(): void
}

/**
 * A window for a WhatsApp chat whose message the server has still to write. To be called in the tap itself: later the
 * browser would take it for a window that nobody asked for.
 */
export function prepareChat(): Chat {
  const page = isNativeApp() ? null : window.open('', '_blank')
  if (page) showWaiting(page)
  return {
    async show(message) {
      const link = chatLinkOf(message)
      const isOpen = link !== null && (isNativeApp() ? await openInApp(link) : goTo(link, page))
      if (isOpen) await markSent(message.id)
      else page?.close()
      return isOpen
    },
    close: () => page?.close(),
  }
}

/** The link of a message that is still to be sent by hand. No address but WhatsApp's is ever opened. */
export const chatLinkOf = ({ status, link }: NotificationMessage) =>
  status !== 'sent' && link?.startsWith('https://wa.me/') ? link : null

/** Said of messages that the server is about to send. */
export const onTheirWay = (n: number) => ({
  en: `Being sent: ${n}. Messages shows when each has gone.`,
  roman: `Bheje ja rahe hain: ${n}. Paighamat mein dekhein ke kaun sa chala gaya.`,
  ur: `بھیجے جا رہے ہیں: ${n}۔ پیغامات میں دیکھیں کہ کون سا چلا گیا۔`,
})

function goTo(link: string, page: Window | null): boolean {
  if (!page || page.closed) return false
  // The chat gets no hold of the app.
  page.opener = null
  page.location.replace(link)
  return true
}

const openInApp = (link: string) =>
  openInPhoneBrowser(link).then(
    () => true,
    () => false,
  )

/** The chat is open whether or not this can be written down. */
export const markSent = (messageId: string) =>
  apiPost(`/api/v1/notifications/${messageId}/mark-sent`).catch(() => {})
