import type { Environment } from '../core/environment.ts'
import { internationalDigits } from '../core/messages.ts'

/** Sends a text to a phone by WhatsApp or SMS, and tells whether the gateway took it. */
type SendText = (phone: string, text: string) => Promise<boolean>

/** The gateway that the provider has set up, or nothing: then this server can send no texts. */
export function openGateway({ MESSAGE_GATEWAY_URL, MESSAGE_GATEWAY_TOKEN }: Environment): SendText | null {
  if (!MESSAGE_GATEWAY_URL) return null
  const headers = {
    'content-type': 'application/json',
    ...(MESSAGE_GATEWAY_TOKEN && { authorization: `Bearer ${MESSAGE_GATEWAY_TOKEN}` }),
  }
  return async (phone, text) => {
    const body = JSON.stringify({ phone: internationalDigits(phone), text })
    try {
      const answer = await fetch(MESSAGE_GATEWAY_URL, {
        method: 'POST',
        headers,
        body,
        signal: AbortSignal.timeout(10_000),
      })
      if (!answer.ok) console.error(`The message gateway answered ${answer.status}.`)
      return answer.ok
    } catch (error) {
      console.error(`The message gateway can't be reached: ${(error as Error).message}`)
      return false
    }
  }
}
