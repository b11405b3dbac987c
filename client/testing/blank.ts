// biome-ignore lint/style/noRestrictedImports: for tests only, no screen carries it
import type { z } from 'zod'
import { listChildSchemas } from '../../contract/answers.ts'

/**
 * Creates a record that matches the contract, with the given fields. All others are as empty as allowed: `aRecord(Payment, {
 * amount: 500 })`.
 */
export const aRecord = <Schema extends z.ZodType<object>>(
  schema: Schema,
  changes: Partial<z.output<Schema>> = {},
): z.output<Schema> => ({ ...(emptyValueOf(schema) as z.output<Schema>), ...changes })

/**
 * Creates a record in which all fields are filled in. No number occurs twice, so that a test notices a figure under the wrong
 * label.
 */
export function aFullRecord<Schema extends z.ZodType<object>>(
  schema: Schema,
  changes: Partial<z.output<Schema>> = {},
): z.output<Schema> {
  let lastNumber = 1_000
  return { ...(emptyValueOf(schema, () => ++lastNumber) as z.output<Schema>), ...changes }
}

const defaultTexts: Record<string, string> = { date: '2026-01-01', datetime: '2026-01-01T09:00:00.000Z' }

/**
 * Returns the emptiest valid value: no rows, `null`, 0, `false`. `nextNumber`: fill in all fields instead, with the numbers that
 * this function returns.
 */
export function emptyValueOf(schema: z.core.$ZodType, nextNumber?: () => number): unknown {
  const { def } = (schema as z.core.$ZodTypes)._zod
  const partValue = (part: z.core.$ZodType) => emptyValueOf(part, nextNumber)
  switch (def.type) {
    case 'object':
      return Object.fromEntries(Object.entries(def.shape).map(([name, field]) => [name, partValue(field)]))
    case 'intersection':
      return Object.assign({}, partValue(def.left), partValue(def.right))
    case 'record': {
      const names = [...(def.keyType._zod.values ?? [])]
      return Object.fromEntries(names.map((name) => [name, partValue(def.valueType)]))
    }
    case 'array':
      return nextNumber ? [partValue(def.element)] : []
    case 'nullable':
      return nextNumber ? partValue(def.innerType) : null
    case 'tuple':
      return def.items.map(partValue)
    case 'string':
      return ('format' in def && defaultTexts[String(def.format)]) || ''
    case 'number':
      return nextNumber?.() ?? 0
    case 'boolean':
      return false
    case 'enum':
      return Object.values(def.entries)[0]
    case 'literal':
      return def.values[0]
    case 'union':
      return partValue(def.options[0]!)
    case 'pipe':
      return partValue(def.in)
    case 'default':
    case 'prefault':
      return def.defaultValue
    case 'nonoptional':
      return partValue(listChildSchemas(def.innerType)[0] ?? def.innerType)
    case 'optional':
      return nextNumber && partValue(def.innerType)
    default:
      return null
  }
}
