import { z } from 'zod'
import { childSchemas, findSecretMark, schemaMarks } from '../../../contract/answers.ts'

/** Removes the secrets from a value, in place. */
type Keeper = (value: unknown, userId: string | undefined) => void
type Fields = Record<string, unknown>

/** Creates a function that removes every field marked `secret` from an answer. Returns undefined if the schema has no secrets. */
export function createSecretRemover(schema: z.ZodType) {
  const keep = keeperOf(schema)
  return (
    keep &&
    ((answer: unknown, userId: string | undefined) => {
      keep(answer, userId)
      return answer
    })
  )
}

function keeperOf(schema: z.core.$ZodType): Keeper | undefined {
  const keepers = schema instanceof z.ZodObject ? fieldKeepers(schema) : innerKeepers(schema)
  if (!keepers.length) return undefined
  const openWhen = schemaMarks.get(schema)?.openWhen
  return (value, userId) => {
    if (!value || typeof value !== 'object' || (userId && openWhen?.(value, userId))) return
    for (const keep of keepers) keep(value, userId)
  }
}

function fieldKeepers({ shape }: z.ZodObject): Keeper[] {
  return Object.entries(shape).flatMap(([name, field]): Keeper[] => {
    const secretWhen = findSecretMark(field)
    const keepInside = keeperOf(field)
    const hidden = secretWhen && z.safeParse(field, null).success ? null : undefined
    if (!secretWhen && !keepInside) return []
    return [
      (value, userId) => {
        const fields = value as Fields
        if (secretWhen?.(fields) && fields[name] !== undefined) fields[name] = hidden
        else keepInside?.(fields[name], userId)
      },
    ]
  })
}

function innerKeepers(schema: z.core.$ZodType): Keeper[] {
  const holdsMany = schema instanceof z.ZodArray || schema instanceof z.ZodRecord
  return childSchemas(schema).flatMap((part): Keeper[] => {
    if (holdsMany && findSecretMark(part)) throw new Error('Only a field of a record can be a secret')
    const keep = keeperOf(part)
    if (!keep) return []
    if (!holdsMany) return [keep]
    return [
      (value, userId) => {
        for (const one of Object.values(value as Fields)) keep(one, userId)
      },
    ]
  })
}
