import type { MouseEvent } from 'react'
import type { NotificationMessage } from '../../../contract/settings/messages.ts'
import { refreshShop } from '../../foundation/connection/queries.ts'
import { ApiError, apiGet, apiPost } from '../../foundation/connection/requests.ts'
import { showLoadingPage } from '../../foundation/documents/page.ts'
import { isNativeApp, openInPhoneBrowser } from '../../foundation/native.ts'
import { withValues } from '../../foundation/text/translator.ts'

interface Chat {
  /** Goes to the chat of a message and marks the message as sent. False: nothing opened, and the user needs its link. */
  show(message: NotificationMessage): Promise<boolean>
  close(): void
}

/**
 * A window for a WhatsApp chat whose message the server has still to write. To be called in the tap itself: later the
 * browser would take it for a window that nobody asked for.
 */
export function openChatWindow(): Chat {
  const page = isNativeApp() ? null : window.open('', '_blank')
  if (page) showLoadingPage(page)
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

/**
 * For a tap on the link of a message that has waited, to be called in the tap itself. The khata may have moved since the list
 * was read, here or at another till: so the message is looked at once more, and goes as it is now. False: it is not to go.
 */
export async function openUnsentMessage(tap: MouseEvent, { id }: NotificationMessage): Promise<boolean> {
  const page = isNativeApp() ? null : window.open('', '_blank')
  // The browser follows the link by itself.
  if (!page) return true
  tap.preventDefault()
  showLoadingPage(page)
  try {
    const link = chatLinkOf(await apiGet(`/api/v1/notifications/${id}`))
    if (link) return goTo(link, page)
  } catch (error) {
    if (!(error instanceof ApiError) || error.status !== 404) {
      page.close()
      throw error
    }
  }
  page.close()
  void refreshShop()
  return false
}

/** Said of messages that the server is about to send. */
export const sendingMessagesText = (n: number) => withValues('remind.beingSent', { n })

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
  apiPost(`/api/v1/notifications/${messageId}/mark-sent`, undefined, { skipRefresh: true }).then(
    () => refreshShop(),
    () => {},
  )
