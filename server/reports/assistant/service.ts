import { z } from 'zod'
import type { Environment } from '../../core/environment.ts'
import { logServiceFailure, postJson } from '../../core/external-services.ts'
import { Refusal } from '../../core/http/refusal.ts'

const Reply = z.object({
  content: z.string().nullish(),
  tool_calls: z
    .array(z.looseObject({ id: z.string(), function: z.object({ name: z.string(), arguments: z.string() }) }))
    .nullish(),
})
const Completion = z.object({ choices: z.tuple([z.object({ message: Reply })], z.unknown()) })

/** Requests the next message of a conversation, in the format that most AI services accept (chat completions). */
export type AiService = (request: {
  messages: object[]
  tools?: object[]
  tool_choice?: 'none'
}) => Promise<z.output<typeof Reply>>

/**
 * Returns a function that creates the AI service for a shop, or `null` if the provider has set up no service. The service never
 * gets the shop's name.
 */
export function createAiServiceFactory({
  AI_URL,
  AI_KEY,
  AI_MODEL,
}: Environment): ((shop: string) => AiService) | null {
  if (!AI_URL) return null
  return (shop) => async (request) => {
    const reply = await postJson(AI_URL, AI_KEY, { model: AI_MODEL, ...request }, AbortSignal.timeout(40_000))
    const logAndCreateRefusal = (cause: string) => {
      logServiceFailure("The assistant's service", shop, cause)
      return new Refusal('ai_failed')
    }
    if (reply.is !== 'answered') throw logAndCreateRefusal(reply.cause)
    if (reply.status < 200 || reply.status > 299) throw logAndCreateRefusal(`It answered ${reply.status}`)
    const completion = Completion.safeParse(extractJson(reply.body))
    if (!completion.success) throw logAndCreateRefusal('Its answer is no completion')
    return completion.data.choices[0].message
  }
}

/** Parses the JSON in an AI service's answer. Returns an empty object if the answer contains none. */
export function extractJson(text: string | null | undefined): unknown {
  try {
    return JSON.parse(/\{.*\}/s.exec(text ?? '')?.[0] ?? '{}')
  } catch {
    return {}
  }
}
