/*
 * Compares an answer, in the form in which the client receives it, with the contract's schema, and
 * throws an error naming the route if they differ.
 */
import { z } from 'zod'
import { toReceivedAnswer } from './answers.ts'
import type { Endpoint } from './requests.ts'

/** Fails if an answer differs from the contract. */
export function checkAnswer({ method, path }: Endpoint, schema: z.ZodType, result: unknown) {
  const { error } = schema.safeParse(toReceivedAnswer(result))
  if (error)
    throw new Error(
      `${method} ${path} does not answer as declared:\n${z.prettifyError(error).slice(0, 1000)}`,
    )
}
