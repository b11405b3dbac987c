import type { z } from 'zod'
import type { file } from './answers.ts'
import type { Api } from './api.ts'

/*
 * Types for the paths that screens write, such as `/api/v1/parties/${id}/units?all=1`. They check that the server has the path,
 * and look up its request and answer.
 */

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** The path if the server has it. Otherwise an error message, which the type check shows. */
export type KnownPath<M extends Method, Path extends string> = [Key<M, Path>] extends [keyof Table]
  ? [Misspelt<M, Path>] extends [never]
    ? Path
    : `${Key<M, Path>} takes no ${Misspelt<M, Path>}`
  : `contract/api.ts has no ${Key<M, Path>}`

/** The query parameters in the path that the route doesn't have. */
type Misspelt<M extends Method, Path extends string> = Path extends `${string}?${infer Query}`
  ? Exclude<NamesIn<Query>, NamesAt<At<M, Path>>>
  : never
type NamesIn<Query extends string> = Query extends `${infer First}&${infer Others}`
  ? NamesIn<First> | NamesIn<Others>
  : Query extends `${infer Name}=${string}`
    ? Name
    : never
type NamesAt<Address> = Address extends { query: infer Query extends z.ZodType }
  ? KeysOf<z.input<Query>>
  : never
type KeysOf<Fields> = Fields extends unknown ? keyof Fields & string : never

export type AnswerAt<M extends Method, Path extends string> = AnswerOf<At<M, Path>>
export type BodyAt<M extends Method, Path extends string> = BodyOf<At<M, Path>>

/** The paths of all routes that return a file: pages to print, exports and pictures. */
export type FilePath = {
  [Name in keyof Api]: Api[Name] extends { answer: typeof file }
    ? Name extends `GET ${infer Path}`
      ? `/api/v1${Filled<Path>}${'' | `?${NamesAt<Api[Name]>}=${string}`}`
      : never
    : never
}[keyof Api]

type AnswerOf<Address> = Address extends { answer: infer Answer extends z.ZodType }
  ? z.output<Answer>
  : undefined
type BodyOf<Address> = Address extends { body: infer Body extends z.ZodType }
  ? z.input<Body>
  : // biome-ignore lint/suspicious/noConfusingVoidType: so that a write of nothing is called with nothing
    Record<string, never> | undefined | void

type At<M extends Method, Path extends string> = Table[Key<M, Path> & keyof Table]

// In this table, each parameter of a path is a colon. `/parties/:id` and a path with a real id both become `/parties/:`.
type Table = { [Name in keyof Api as Plain<Name>]: Api[Name] }
type Key<M extends Method, Path extends string> = Path extends `/api/v1${infer Rest}`
  ? `${M} ${Plain<Rest extends `${infer Bare}?${string}` ? Bare : Rest>}`
  : `${M} ${Path}`

type Plain<Path extends string> = Path extends `${infer Step}/${infer Rest}`
  ? `${PlainStep<Step>}/${Plain<Rest>}`
  : PlainStep<Path>
type PlainStep<Step extends string> = string extends Step ? ':' : Step extends `:${string}` | '*' ? ':' : Step

type Filled<Path extends string> = Path extends `${infer Step}/${infer Rest}`
  ? `${Filled<Step>}/${Filled<Rest>}`
  : Path extends `:${string}` | '*'
    ? string
    : Path
