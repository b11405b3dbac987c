import { z } from 'zod'
import { findSecretMark, listChildSchemas, schemaMarks } from '../../../contract/answers.ts'

/** Removes the secrets from a value, in place. */
type SecretRemover = (value: unknown, userId: string | undefined) => void
type Fields = Record<string, unknown>

/** Creates a function that removes every field marked `secret` from an answer. Returns undefined if the schema has no secrets. */
export function createSecretRemover(schema: z.ZodType) {
  const removeSecrets = createInPlaceRemover(schema)
  return (
    removeSecrets &&
    ((answer: unknown, userId: string | undefined) => {
      removeSecrets(answer, userId)
      return answer
    })
  )
}

/**
 * Creates a function that removes the secrets inside a value. Returns undefined if the schema has none. Some records are revealed
 * to certain users, such as a purchase to the salesman who has entered it.
 */
function createInPlaceRemover(schema: z.core.$ZodType): SecretRemover | undefined {
  const removers = schema instanceof z.ZodObject ? createFieldRemovers(schema) : createChildRemovers(schema)
  if (!removers.length) return undefined
  const isRevealedTo = schemaMarks.get(schema)?.revealWhen
  return (value, userId) => {
    if (!value || typeof value !== 'object' || (userId && isRevealedTo?.(value, userId))) return
    for (const removeSecrets of removers) removeSecrets(value, userId)
  }
}

/**
 * Creates a remover for each field that is a secret or contains secrets. A secret becomes `null` if its schema allows that;
 * otherwise the field is left out. `secretTest`: whether the field is secret in this record.
 */
function createFieldRemovers({ shape }: z.ZodObject): SecretRemover[] {
  return Object.entries(shape).flatMap(([name, field]): SecretRemover[] => {
    const secretTest = findSecretMark(field)
    const removeInside = createInPlaceRemover(field)
    const hiddenValue = secretTest && z.safeParse(field, null).success ? null : undefined
    if (!secretTest && !removeInside) return []
    return [
      (value, userId) => {
        const fields = value as Fields
        if (secretTest?.(fields) && fields[name] !== undefined) fields[name] = hiddenValue
        else removeInside?.(fields[name], userId)
      },
    ]
  })
}

/** Creates removers for the parts of a value that isn't a plain record, for example for each element of a list. */
function createChildRemovers(schema: z.core.$ZodType): SecretRemover[] {
  const isCollection = schema instanceof z.ZodArray || schema instanceof z.ZodRecord
  return listChildSchemas(schema).flatMap((childSchema): SecretRemover[] => {
    if (isCollection && findSecretMark(childSchema))
      throw new Error('Only a field of a record can be a secret')
    const removeSecrets = createInPlaceRemover(childSchema)
    if (!removeSecrets) return []
    if (!isCollection) return [removeSecrets]
    return [
      (value, userId) => {
        for (const element of Object.values(value as Fields)) removeSecrets(element, userId)
      },
    ]
  })
}
