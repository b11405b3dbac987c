import { request as plainRequest } from 'node:http'
import { request as secureRequest } from 'node:https'

/* Calls other companies' services, which can be slow, unreachable, or return anything. */

/**
 * `unreachable`: nothing was sent, so the call can be repeated. `unclear`: the request was sent, but nobody knows whether it had
 * an effect.
 */
export type Reply =
  { is: 'answered'; status: number; body: string } | { is: 'unreachable' | 'unclear'; cause: string }

const maxCharacters = 1_000_000

/**
 * Sends a POST request with JSON. Never throws. Doesn't use `fetch`, because after an error `fetch` doesn't tell whether the
 * request was sent.
 */
export function postJson(
  url: string,
  token: string | undefined,
  body: object,
  signal: AbortSignal,
): Promise<Reply> {
  const isSecure = url.startsWith('https:')
  const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) }
  return new Promise((resolve) => {
    let isConnected = false
    ;(isSecure ? secureRequest : plainRequest)(url, { method: 'POST', headers, signal, agent: false })
      .on('socket', (socket) =>
        socket.once(isSecure ? 'secureConnect' : 'connect', () => {
          isConnected = true
        }),
      )
      .on('response', async (response) => {
        let text = ''
        try {
          for await (const chunk of response.setEncoding('utf8')) {
            text += chunk
            if (text.length > maxCharacters) throw new Error('Too long')
          }
        } catch {
          // If the body is incomplete, use only the status.
          text = ''
        }
        resolve({ is: 'answered', status: response.statusCode ?? 0, body: text })
      })
      .on('error', ({ message }) =>
        resolve({
          is: isConnected ? 'unclear' : 'unreachable',
          cause: signal.aborted ? 'No answer in time' : message,
        }),
      )
      .end(JSON.stringify(body))
  })
}

/** Logs a failed call for the provider. Never log what was sent or received: it contains names, codes and amounts. */
export const logServiceFailure = (service: string, shop: string | null, cause: string) =>
  console.error(`${new Date().toISOString()} ${service}${shop ? `, for shop ${shop}` : ''}: ${cause}`)
