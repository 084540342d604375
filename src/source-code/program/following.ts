import type { Expression, Pattern, Statement } from '../code'
import type { Call, Tracing } from './natives'
import type { Module, Scope, Typed, Value } from './values'

/** A function that is being followed, with its results. */
export interface Frame {
  returned: Value[]
  given: Value[]
  /** An earlier branch may have answered: parameters that are read from here on are not required of all requests. */
  isSplit?: boolean
  /** Variables that hold a field of something else: `name := order.Name` */
  readonly fields: Map<string, Extract<Expression, { is: 'member' }>>
}

/** The functions by which the parts of the tracer use each other. */
export interface Following extends Tracing {
  /** Counts a step; false when the allowance is used up. */
  goesOn(): boolean
  /** Notes that we could not follow something there. */
  fail(module: Module, error: unknown): void
  /** Follows a call with a part of what is left, and with less patience where its file does not matter now. */
  aside<Result>(module: Module, part: number, follow: () => Result): Result
  /** Steps so far. */
  readonly steps: number
  /** How often functions and properties of known packages were used. */
  readonly touches: number
  /** How often that was about how the program is put together, and not about a request. */
  readonly parts: number
  /** What the current function has returned so far. */
  readonly returned: Value[]
  /** Answers whether nothing after these lines is reached. */
  execute(body: readonly Statement[], scope: Scope, frame: Frame): boolean
  /** The same for the whole of a function. */
  enter(body: readonly Statement[], scope: Scope, frame: Frame): boolean
  /** Whether this is a field that a struct literal leaves out. */
  isEmpty(one: Expression, scope: Scope): boolean
  /** Whether its value is surely the known one. */
  isSettled(one: Expression, scope: Scope): boolean
  assign(to: Expression, value: Value, scope: Scope): void
  bind(to: Pattern, value: Value, scope: Scope, set: (name: string, value: Value) => void): void
  /** A value that is said to be of a type: whichever of both tells more. */
  typed(value: Value | undefined, typed: Typed): Value
  callOf(args: Value[], module: Module, line?: number): Call
  /** What calling a function of a package does; undefined for unknown packages. */
  native(path: string, call: Call): Value | undefined
}
