import type { z } from 'zod'
import type { file } from './answers.ts'
import type { Api } from './api.ts'

/*
 * Types for the paths that screens write, such as `/api/v1/parties/${id}/units?all=1`. They check that the server has the path,
 * and look up its request and answer.
 */

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** The path if the server has it. Otherwise an error message, which the type check shows. */
export type KnownPath<M extends Method, Path extends string> = [RouteKey<M, Path>] extends [keyof Routes]
  ? [UnknownParameter<M, Path>] extends [never]
    ? Path
    : `${RouteKey<M, Path>} takes no ${UnknownParameter<M, Path>}`
  : `contract/api.ts has no ${RouteKey<M, Path>}`

/** The query parameters in the path that the route doesn't have. */
type UnknownParameter<M extends Method, Path extends string> = Path extends `${string}?${infer Query}`
  ? Exclude<ParametersIn<Query>, ParametersOf<RouteAt<M, Path>>>
  : never
type ParametersIn<Query extends string> = Query extends `${infer First}&${infer Others}`
  ? ParametersIn<First> | ParametersIn<Others>
  : Query extends `${infer Name}=${string}`
    ? Name
    : never
type ParametersOf<Route> = Route extends { query: infer Query extends z.ZodType }
  ? KeysOf<z.input<Query>>
  : never
type KeysOf<Fields> = Fields extends unknown ? keyof Fields & string : never

export type AnswerAt<M extends Method, Path extends string> = AnswerOf<RouteAt<M, Path>>
export type BodyAt<M extends Method, Path extends string> = BodyOf<RouteAt<M, Path>>

/** The paths of all routes that return a file: pages to print, exports and pictures. */
export type FilePath = {
  [Name in keyof Api]: Api[Name] extends { answer: typeof file }
    ? Name extends `GET ${infer Path}`
      ? `/api/v1${FilledPath<Path>}${'' | `?${ParametersOf<Api[Name]>}=${string}`}`
      : never
    : never
}[keyof Api]

type AnswerOf<Route> = Route extends { answer: infer Answer extends z.ZodType } ? z.output<Answer> : undefined
type BodyOf<Route> = Route extends { body: infer Body extends z.ZodType }
  ? z.input<Body>
  : // biome-ignore lint/suspicious/noConfusingVoidType: a write without a body is called without an argument
    Record<string, never> | undefined | void

type RouteAt<M extends Method, Path extends string> = Routes[RouteKey<M, Path> & keyof Routes]

// In this table, each parameter of a path is a colon. `/parties/:id` and a path with a real id both become `/parties/:`.
type Routes = { [Name in keyof Api as PathPattern<Name>]: Api[Name] }
type RouteKey<M extends Method, Path extends string> = Path extends `/api/v1${infer Rest}`
  ? `${M} ${PathPattern<Rest extends `${infer Bare}?${string}` ? Bare : Rest>}`
  : `${M} ${Path}`

type PathPattern<Path extends string> = Path extends `${infer Step}/${infer Rest}`
  ? `${StepPattern<Step>}/${PathPattern<Rest>}`
  : StepPattern<Path>
type StepPattern<Step extends string> = string extends Step
  ? ':'
  : Step extends `:${string}` | '*'
    ? ':'
    : Step

type FilledPath<Path extends string> = Path extends `${infer Step}/${infer Rest}`
  ? `${FilledPath<Step>}/${FilledPath<Rest>}`
  : Path extends `:${string}` | '*'
    ? string
    : Path
