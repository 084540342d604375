import type { JsonObject } from '../../base/record'
import type { Expression, Mark, Type } from '../code'
import type { Contract } from './contract'
import type { Meanings } from './meanings'
import type { Names } from './names'
import type { Program } from './program'
import type { Input, Located, Module, Scope, Typed, Value } from './values'

/** What the code that knows a package may ask of the tracer. */
export interface Tracing {
  readonly program: Program
  readonly names: Names
  readonly meanings: Meanings
  /** The operation that is being followed. */
  contract: Contract
  /** The exceptions that the code throws. */
  thrown: Value[]
  /** Where frameworks keep what they have found: see `once.ts`. */
  readonly found: Map<unknown, unknown>
  /** Functions that the program adds to packages, by their names. */
  readonly added: Map<string, Value>
  /** The file that is being started. */
  readonly started: Module | undefined
  /** What the program does when one of its commands is run. */
  readonly commands: (() => Value[])[]
  derived(base: string): Derived | undefined
  /** The schema of a package's type, as this program uses it. */
  described(type: string, of?: readonly Typed[]): JsonObject | undefined
  /** The value that a framework injects where one of these annotations asks for it, into something of a declared type. */
  given(marks: readonly Mark[], module: Module, declared?: Type, type?: Located<'type'>): Value | undefined
  /** Whether all that led here surely happens. */
  readonly isCertain: boolean
  /** How many ways lead here that may not be taken. */
  readonly doubts: number
  /** The same with those within an expression: `let all = if is_open { users } else { users.layer(asks) }`. */
  readonly branches: number
  /** Whether an exception is being handled. */
  readonly isCatching: boolean
  /** Whether the program's start is followed, and not the answer to a request. */
  readonly isStarting: boolean
  /** Whether the allowance is used up. */
  readonly isSpent: boolean
  run(module: Module): void
  /** Follows code with an allowance of its own: so many steps. */
  limited<Result>(steps: number, follow: () => Result): Result
  evaluate(expression: Expression, scope: Scope): Value
  instance(typed: Typed): Value
  /** What is known of a value by itself, and by the type that the code gives it. */
  typed(value: Value | undefined, typed: Typed): Value
  /** Whether a test holds; undefined when only the running program knows. */
  holds(test: Expression, scope: Scope): boolean | undefined
  member(value: Value, name: string, module: Module): Value
  itemsOf(value: Value): Value[]
  /** Sets a member of a package's object, or removes it. */
  put(owner: Value, name: string, value: Value | undefined): void
  call(to: Value, args: Value[], module: Module): Value
  invoke(to: Value, call: Call): Value
}

/** A call, with its arguments and where it comes from. */
export interface Call {
  tracer: Tracing
  module: Module
  line: number
  /** The object that the function is called on. */
  self: Value | undefined
  args: Value[]
  named: ReadonlyMap<string, Value>
  types: readonly Typed[]
  /** An input of the request whose members are the arguments: `User(**data)`. */
  whole?: Input
  /** There are more arguments, which only the running program knows: `answer(**error.details)`. */
  hasMore?: true
  /** What was noted of the function itself. */
  data?: unknown
  /** The names that are in scope at the call, where all of its arguments are written out. */
  scope?: Scope
}

/** What calling a function outside of the project does, as far as it matters here. */
export type Native = (call: Call) => Value | undefined

/** A property that is more than a name. */
export type Property = (self: Value, tracer: Tracing, name: string) => Value | undefined

/** The schema of a type of the project that builds on one of a package; `own` are the fields that it defines itself. */
export type Derived = (type: Located<'type'>, own: JsonObject, tracer: Tracing) => JsonObject

/** What a framework hands over where code asks for it by a mark: `@Value("${api.base}")`, or a thing of a marked type. */
export type Given = (
  mark: Mark,
  tracer: Tracing,
  module: Module,
  declared: Type | undefined,
  type?: Located<'type'>,
) => Value | undefined

/** What is known of packages: their functions, methods and properties, as `express.Router.get`. */
export interface Knowledge {
  /** Types of packages that a program's own files describe, such as the models of its store. */
  types?: Record<string, (tracer: Tracing, of: readonly Typed[]) => JsonObject | undefined>
  derived?: Record<string, Derived>
  given?: Record<string, Given>
  calls?: Record<string, Native>
  /** Calls that only ask a request for something: they say nothing of how a program is put together. */
  requests?: Record<string, Native>
  members?: Record<string, Property>
}

/** Methods that several types have in common. */
export const methodsOf = <Kind>(
  types: readonly string[],
  methods: Record<string, Kind>,
): Record<string, Kind> =>
  Object.fromEntries(
    types.flatMap((type) => Object.entries(methods).map(([name, one]) => [`${type}.${name}`, one])),
  )
