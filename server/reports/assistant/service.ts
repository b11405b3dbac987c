import { z } from 'zod'
import type { Environment } from '../../core/environment.ts'
import { Refusal } from '../../core/http/refusal.ts'

const Reply = z.object({
  content: z.string().nullish(),
  tool_calls: z
    .array(z.looseObject({ id: z.string(), function: z.object({ name: z.string(), arguments: z.string() }) }))
    .nullish(),
})
const Completion = z.object({ choices: z.tuple([z.object({ message: Reply })], z.unknown()) })

/** Asks for the next message of a conversation, in the form that chat-completions services share. */
export type Service = (request: {
  messages: object[]
  tools?: object[]
  tool_choice?: 'none'
}) => Promise<z.output<typeof Reply>>

/** The service that the provider has set up, or nothing. */
export function openService({ AI_URL, AI_KEY, AI_MODEL }: Environment): Service | null {
  if (!AI_URL || !AI_MODEL) return null
  return async (request) => {
    try {
      const answer = await fetch(AI_URL, {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...(AI_KEY && { authorization: `Bearer ${AI_KEY}` }) },
        body: JSON.stringify({ model: AI_MODEL, ...request }),
        signal: AbortSignal.timeout(40_000),
      })
      if (!answer.ok) throw new Error(`It answered ${answer.status}.`)
      const completion = Completion.safeParse(await answer.json().catch(() => null))
      if (!completion.success) throw new Error('Its answer is no completion.')
      return completion.data.choices[0].message
    } catch (error) {
      // Never what was sent or came back: it holds names, and perhaps an ID card.
      console.error(`The assistant's service failed: ${(error as Error).message}`)
      throw new Refusal('ai_failed')
    }
  }
}

/** What a service writes as JSON need not be any. */
export function readJson(text: string | null | undefined): unknown {
  try {
    return JSON.parse(/\{.*\}/s.exec(text ?? '')?.[0] ?? '{}')
  } catch {
    return {}
  }
}
