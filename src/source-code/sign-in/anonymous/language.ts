import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import type { Located, Outside, Value } from '../../program/values'
import type { Given, Thing } from './things'
import type { Way } from './way'

/** A call of something that the program does not define. */
export interface ForeignCall {
  /** The function or type, where the program's start says what it is. */
  to: Outside | undefined
  /** Its path, as `jwt.verify`, or only the name of a method. */
  path: string
  args: Given
  /** What a method is called on. */
  self?: Thing
}

/**
 * What differs between languages: what their packages do with an anonymous request, and how their programs name its
 * parts. All else is followed alike: see `walk.ts`.
 */
export interface Language {
  /** What a method calls the class that its own builds on: `super`, `parent`. */
  readonly above?: string
  /** False where variables belong to the whole function, not to a block. */
  readonly hasBlocks?: false
  /** Empty lists and maps are false. */
  readonly isEmptyFalse?: true
  /** What a function of a package gives, where more is known of it than its name says. */
  call(way: Way, call: ForeignCall): Thing | undefined
  /** The same for `new Problem(401)`. */
  make?(way: Way, call: ForeignCall): Thing | undefined
  /** What a package keeps for each request: `flask.session`, `Auth`. */
  kept?(way: Way, path: string): Thing | undefined
  /** What a variable or a member is, where only its name says something: `$this->auth`. */
  named?(way: Way, name: string): Thing | undefined
  /** Hands the request to middleware of a package, where more is known of that than its name says. */
  meet?(way: Way, one: Value, next: Thing): Thing | undefined
  /** What a method of a package's class does that a class of the program builds on: `parent::handle($request, $next)`. */
  inherited?(way: Way, type: Located<'type'>, name: string, args: Given): Thing | undefined
  /** How users sign in where the code reads only their session. */
  session?(tracer: Tracing): SignIn | undefined
  /** How they do where it reads only what other code has found: `request.user`. None, if it may be any of several. */
  user?(tracer: Tracing): readonly SignIn[] | undefined
}
