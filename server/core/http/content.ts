import type { FastifyRequest } from 'fastify'
import type { z } from 'zod'
import type { RouteContract } from '../../../contract/answers.ts'
import { Refusal } from './refusal.ts'
import type { Upload } from './requests.ts'
import { validationRefusal } from './validation-refusal.ts'

/** Reads and validates everything that a request contains. If something is invalid, the refusal names the field. */
export function readRequestContent(
  request: FastifyRequest,
  contract: RouteContract,
  upload: Upload | undefined,
): object {
  const pathValues = cleanTexts(request.params) as Record<string, string>
  for (const [name, value] of Object.entries(pathValues)) {
    if (!/(^|_)id$/.test(name)) continue
    if (!isId(value)) throw new Refusal('not_found')
    pathValues[name] = value.toLowerCase()
  }
  const validatePart = (schema: RouteContract['body'], input: unknown) =>
    schema ? (validate(schema, cleanTexts(input ?? {})) as object) : {}
  // Values from the path come last. Otherwise a body with the field `id` could change another record.
  return {
    ...validatePart(contract.query, request.query),
    ...validatePart(contract.body, upload ? upload.fields : request.body),
    ...(upload && { file: upload }),
    ...pathValues,
  }
}

/** Validates content against a schema. Routes also call it after they have merged changes into a saved record. */
export function validate<Schema extends z.ZodType>(schema: Schema, content: unknown): z.output<Schema> {
  const { data, error } = schema.safeParse(content, { reportInput: true })
  if (error) throw validationRefusal(error)
  return data as z.output<Schema>
}

export const isId = (text: string) => /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(text)

// Characters to remove: PostgreSQL refuses NUL and incomplete emojis, and other control characters break receipts and
// spreadsheets.
// biome-ignore lint/suspicious/noControlCharactersInRegex: this pattern removes control characters
const unwritableCharacters = /[\u0000-\u0008\u000B\u000C\u000E-\u001F\u007F\uFFFE\uFFFF\p{Surrogate}]/gu

export function cleanTexts(input: unknown, depth = 0): unknown {
  if (typeof input === 'string') return input.replace(unwritableCharacters, '')
  if (!input || typeof input !== 'object') return input
  // No form is nested that deeply. Much deeper content would cause a stack overflow.
  if (depth > 20) throw new Refusal('unreadable')
  if (Array.isArray(input)) return input.map((value) => cleanTexts(value, depth + 1))
  // Clean field names as well, because some forms are saved exactly as they were sent.
  return Object.fromEntries(
    Object.entries(input).map(([name, value]) => [cleanTexts(name), cleanTexts(value, depth + 1)]),
  )
}

export async function readUpload(request: FastifyRequest, maxMegabytes: number): Promise<Upload> {
  if (!request.isMultipart()) throw new Refusal('no_file')
  const fields: Record<string, string> = {}
  let file: Omit<Upload, 'fields'> | undefined
  const limits = { fileSize: maxMegabytes * 1024 * 1024, files: 1, fields: 20 }
  try {
    for await (const part of request.parts({ limits })) {
      if (part.type === 'file') file = { name: part.filename, bytes: await part.toBuffer() }
      else fields[part.fieldname] = String(part.value)
    }
  } catch (error) {
    // An error without a status means that the connection broke during the upload.
    throw (error as { statusCode?: number }).statusCode ? error : new Refusal('unreadable')
  }
  if (!file) throw new Refusal('no_file')
  if (!file.bytes.length) throw new Refusal('empty_file')
  return { ...file, fields }
}
