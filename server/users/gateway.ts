import type { Environment } from '../core/environment.ts'
import { postJson } from '../core/external-services.ts'
import { toInternationalNumber } from '../core/messages.ts'

/**
 * The result of sending a message. `accepted`: the message service has accepted it. An `unclear` message may have arrived, so it must
 * not be sent again automatically.
 */
export type SendResult = { is: 'accepted' } | { is: 'refused' | 'unclear'; cause: string }

/** Sends a text to a phone number, by WhatsApp or SMS. */
export type SendText = (phone: string, text: string) => Promise<SendResult>

/** The message gateway that the provider has set up. `null`: this server can't send texts. */
export function createMessageGateway({
  MESSAGE_GATEWAY_URL,
  MESSAGE_GATEWAY_TOKEN,
}: Environment): SendText | null {
  if (!MESSAGE_GATEWAY_URL) return null
  return async (phone, text) => {
    const message = { phone: toInternationalNumber(phone), text }
    const reply = await postJson(
      MESSAGE_GATEWAY_URL,
      MESSAGE_GATEWAY_TOKEN,
      message,
      AbortSignal.timeout(10_000),
    )
    if (reply.is !== 'answered')
      return { is: reply.is === 'unreachable' ? 'refused' : 'unclear', cause: reply.cause }
    const { status } = reply
    if (status >= 200 && status < 300) return { is: 'accepted' }
    // A proxy answers 504 if the gateway was too slow. The gateway may have sent the message.
    return { is: status === 504 ? 'unclear' : 'refused', cause: `It answered ${status}` }
  }
}
