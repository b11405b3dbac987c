import { request as plainRequest } from 'node:http'
import { request as secureRequest } from 'node:https'

/* Calls to the services of others, which may be slow, gone, or answer anything. */

/**
 * What became of a call. `unreachable`: nothing has left, so it may be made again. `unclear`: it has left, and nobody knows
 * what came of it.
 */
export type Reply =
  { is: 'answered'; status: number; body: string } | { is: 'unreachable' | 'unclear'; cause: string }

const mostCharacters = 1_000_000

/** Never fails. Not by `fetch`, which does not say whether a connection was ever made. */
export function postJson(
  address: string,
  token: string | undefined,
  body: object,
  signal: AbortSignal,
): Promise<Reply> {
  const isSecure = address.startsWith('https:')
  const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) }
  return new Promise((settle) => {
    let isConnected = false
    ;(isSecure ? secureRequest : plainRequest)(address, { method: 'POST', headers, signal, agent: false })
      .on('socket', (socket) =>
        socket.once(isSecure ? 'secureConnect' : 'connect', () => {
          isConnected = true
        }),
      )
      .on('response', async (answer) => {
        let text = ''
        try {
          for await (const piece of answer.setEncoding('utf8')) {
            text += piece
            if (text.length > mostCharacters) throw new Error('Too long')
          }
        } catch {
          // Half an answer tells no more than its status.
          text = ''
        }
        settle({ is: 'answered', status: answer.statusCode ?? 0, body: text })
      })
      .on('error', ({ message }) =>
        settle({
          is: isConnected ? 'unclear' : 'unreachable',
          cause: signal.aborted ? 'No answer in time' : message,
        }),
      )
      .end(JSON.stringify(body))
  })
}

/** For the provider. Never what was sent or came back: that holds names, codes and figures. */
export const logServiceFailure = (service: string, shop: string | null, cause: string) =>
  console.error(`${new Date().toISOString()} ${service}${shop ? `, for shop ${shop}` : ''}: ${cause}`)
