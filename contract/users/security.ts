import { z } from 'zod'
import { record } from '../answers.ts'

export const securityApi = {
  /** `pending`: staff's new phones that wait for the owner's approval. */
  'GET /security': { answer: record({ pending: z.number() }) },
} as const
