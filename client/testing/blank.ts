// biome-ignore lint/style/noRestrictedImports: for tests only, no screen carries it
import type { z } from 'zod'
import { partsOf } from '../../contract/answers.ts'

/**
 * Creates a record that matches the contract, with the given fields. All others are as empty as allowed: `aRecord(Payment, {
 * amount: 500 })`.
 */
export const aRecord = <Schema extends z.ZodType<object>>(
  schema: Schema,
  changes: Partial<z.output<Schema>> = {},
): z.output<Schema> => ({ ...(emptyValueOf(schema) as z.output<Schema>), ...changes })

const blankTexts: Record<string, string> = { date: '2026-01-01', datetime: '2026-01-01T09:00:00.000Z' }

/** Returns the emptiest valid value: no rows, `null`, 0, `false`. */
export function emptyValueOf(schema: z.core.$ZodType): unknown {
  const { def } = (schema as z.core.$ZodTypes)._zod
  switch (def.type) {
    case 'object':
      return Object.fromEntries(Object.entries(def.shape).map(([name, field]) => [name, emptyValueOf(field)]))
    case 'intersection':
      return Object.assign({}, emptyValueOf(def.left), emptyValueOf(def.right))
    case 'record': {
      const names = [...(def.keyType._zod.values ?? [])]
      return Object.fromEntries(names.map((name) => [name, emptyValueOf(def.valueType)]))
    }
    case 'array':
      return []
    case 'tuple':
      return def.items.map(emptyValueOf)
    case 'string':
      return ('format' in def && blankTexts[String(def.format)]) || ''
    case 'number':
      return 0
    case 'boolean':
      return false
    case 'enum':
      return Object.values(def.entries)[0]
    case 'literal':
      return def.values[0]
    case 'union':
      return emptyValueOf(def.options[0]!)
    case 'pipe':
      return emptyValueOf(def.in)
    case 'default':
    case 'prefault':
      return def.defaultValue
    case 'nonoptional':
      return emptyValueOf(partsOf(def.innerType)[0] ?? def.innerType)
    case 'optional':
      return undefined
    default:
      return null
  }
}
