import type { Environment } from '../core/environment.ts'
import { postJson } from '../core/external-services.ts'
import { internationalDigits } from '../core/messages.ts'

/** What became of a message. Only one that was `refused` may go again by itself: `unclear` may have arrived. */
export type Sending = { is: 'taken' } | { is: 'refused' | 'unclear'; cause: string }

/** Sends a text to a phone by WhatsApp or SMS. */
type SendText = (phone: string, text: string) => Promise<Sending>

/** The gateway that the provider has set up, or nothing: then this server can send no texts. */
export function createGateway({ MESSAGE_GATEWAY_URL, MESSAGE_GATEWAY_TOKEN }: Environment): SendText | null {
  if (!MESSAGE_GATEWAY_URL) return null
  return async (phone, text) => {
    const message = { phone: internationalDigits(phone), text }
    const reply = await postJson(
      MESSAGE_GATEWAY_URL,
      MESSAGE_GATEWAY_TOKEN,
      message,
      AbortSignal.timeout(10_000),
    )
    if (reply.is !== 'answered')
      return { is: reply.is === 'unreachable' ? 'refused' : 'unclear', cause: reply.cause }
    const { status } = reply
    if (status >= 200 && status < 300) return { is: 'taken' }
    // 504 is the word of a proxy that waited in vain.
    return { is: status === 504 ? 'unclear' : 'refused', cause: `It answered ${status}` }
  }
}
