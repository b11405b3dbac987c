import { z } from 'zod'
import { strictObject } from '../answers.ts'

export const LookUpName = z.enum([
  'hisaab',
  'khata',
  'phone_by_imei',
  'stock',
  'best_sellers',
  'today_overview',
  'rate',
])
export type LookUpName = z.output<typeof LookUpName>

const truncatedText = (maxLength: number) => z.string().transform((text) => text.trim().slice(0, maxLength))

const AssistantQuestion = z.object({
  question: truncatedText(1000).pipe(z.string().min(1)),
  /** The earlier messages, oldest first. Only the last eight of the user and the assistant are used. */
  history: z
    .array(z.object({ role: z.string(), content: truncatedText(2000) }))
    .default([])
    .transform((messages) =>
      messages.filter(({ role }) => role === 'user' || role === 'assistant').slice(-8),
    ),
  lang: z.enum(['en', 'roman', 'ur']).default('en'),
})

export const AssistantAnswer = strictObject({ answer: z.string(), tools: z.array(LookUpName) })
export type AssistantAnswer = z.output<typeof AssistantAnswer>

export const assistantApi = {
  'POST /ai/chat': { body: AssistantQuestion, answer: AssistantAnswer },
} as const
