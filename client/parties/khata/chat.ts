import type { MouseEvent } from 'react'
import type { NotificationMessage } from '../../../contract/settings/messages.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { ApiError, apiGet, apiPost } from '../../foundation/connection/requests.ts'
import { showLoadingPage } from '../../foundation/documents/page.ts'
import { isNativeApp, openInPhoneBrowser } from '../../foundation/native.ts'
import { withValues } from '../../foundation/text/translator.ts'

export interface ChatWindow {
  /** Opens the chat of a message. Returns false if no chat was opened: the caller must then show the link. */
  show(message: NotificationMessage): Promise<boolean>
  close(): void
}

/**
 * Opens an empty window, which later shows a WhatsApp chat. Call this directly in the click handler, or the browser blocks the
 * window as a popup.
 */
export function openChatWindow(): ChatWindow {
  const popup = isNativeApp() ? null : window.open('', '_blank')
  if (popup) showLoadingPage(popup)
  return {
    async show(message) {
      const link = findChatLink(message)
      const isOpen = link !== null && (isNativeApp() ? await openOutsideApp(link) : openInPopup(link, popup))
      if (!isOpen) popup?.close()
      return isOpen
    },
    close: () => popup?.close(),
  }
}

/**
 * Opens the chat of a reminder, and marks the reminder as sent. Otherwise the party would be reminded again the next day. Returns
 * false if no chat was opened.
 */
export async function showReminder(chat: ChatWindow, message: NotificationMessage): Promise<boolean> {
  const isOpen = await chat.show(message)
  if (isOpen) await markMessageSent(message.id)
  return isOpen
}

/**
 * Returns the link of a message that the user must send himself, or `null`. Links to anything other than WhatsApp are never
 * opened.
 */
export const findChatLink = ({ status, link }: NotificationMessage) =>
  status !== 'sent' && link?.startsWith('https://wa.me/') ? link : null

/**
 * Opens the chat of an unsent message. Returns false if the message is no longer needed, for example because the party has paid.
 * Call this directly in the click handler, or the browser blocks the window as a popup.
 */
export async function openUnsentMessage(event: MouseEvent, { id }: NotificationMessage): Promise<boolean> {
  const popup = isNativeApp() ? null : window.open('', '_blank')
  // If no window was opened, let the browser follow the link itself.
  if (!popup) return true
  event.preventDefault()
  showLoadingPage(popup)
  try {
    const link = findChatLink(await apiGet(`/api/v1/notifications/${id}`))
    if (link) return openInPopup(link, popup)
  } catch (error) {
    if (!(error instanceof ApiError) || error.status !== 404) {
      popup.close()
      throw error
    }
  }
  popup.close()
  void refreshShopData()
  return false
}

/** The text for messages that the server will send in a moment. */
export const sendingMessagesText = (n: number) => withValues('remind.beingSent', { n })

function openInPopup(link: string, popup: Window | null): boolean {
  if (!popup || popup.closed) return false
  // Prevent the page of the chat from accessing the app's window.
  popup.opener = null
  popup.location.replace(link)
  return true
}

const openOutsideApp = (link: string) =>
  openInPhoneBrowser(link).then(
    () => true,
    () => false,
  )

/** Marks a message as sent. Ignores errors, because the chat is already open. */
export const markMessageSent = (messageId: string) =>
  apiPost(`/api/v1/notifications/${messageId}/mark-sent`, undefined, { skipScreenRefresh: true }).then(
    () => refreshShopData(),
    () => {},
  )
