import { isRecord } from '../base/record'

/**
 * What a source file says, in one form for all languages: enough to follow a program's values and types, and no more.
 * The readers in `languages/` make it.
 */
export interface SourceCode {
  /** The package or namespace that the file says it belongs to. */
  space: string
  imports: Import[]
  body: Statement[]
  /** What others may import under which name; languages that list nothing export all they define. */
  exports?: Export[]
  /** Modules that stand inside of this one. */
  modules?: { name: string; code: SourceCode }[]
}

export interface Import {
  /** `*` when all names of the module come in as they are. */
  local: string
  /** `default`, `*` for the module itself, or the exported name. */
  imported: string
  from: string
  line: number
}

export interface Export {
  /** `*` passes on all that the other module exports; with a value, that is all that the module gives. */
  as: string
  value?: Expression
  from?: string
}

export type Expression =
  | { is: 'text'; value: string }
  /** A text in pieces, some of them computed. */
  | { is: 'joined'; parts: Expression[] }
  | { is: 'constant'; value: number | boolean | null }
  /**
   * What stands before others in a path of Rust is no variable: `users::list`. Into what is lent, others may put
   * something: `&options.Port`. In PHP, the function `response()` has nothing to do with a variable `$response`.
   */
  | { is: 'name'; name: string; isOwner?: true; isLent?: true; isFunction?: true }
  /** `$order?->customer`, `order?.customer` is nothing where there is no order. */
  | { is: 'member'; of: Expression; name: string; isOwner?: true; isLent?: true; isIfThere?: true }
  | { is: 'item'; of: Expression; at: Expression }
  | { is: 'call'; to: Expression; args: Argument[]; types?: Type[]; makes?: boolean; line: number }
  /** `new Car(3) { Name = "Ida" }` has `args`, too. */
  | { is: 'object'; entries: Entry[]; type?: Type; args?: Argument[] }
  /** A tuple has a meaning for each place: `return order, 201` */
  | { is: 'list'; items: Expression[]; type?: Type; isTuple?: true }
  /** All that a list has, within another one: `[...users, me]`. */
  | { is: 'spread'; of: Expression }
  | { is: 'function'; code: FunctionCode }
  /**
   * One of several, the likeliest first: `a ?? b`, `x ? a : b`. As a test, all or any of them have to hold. With `when`
   * there are two: the first if that holds.
   */
  | { is: 'choice'; of: Expression[]; holds?: 'all' | 'any'; when?: Expression }
  /** Whether both are the same, or are not. */
  | { is: 'same'; left: Expression; right: Expression; not?: boolean }
  | { is: 'not'; of: Expression }
  | { is: 'typed'; of: Expression; type: Type }
  /** A type used as a value: `typeof(User)`, `User.class`. */
  | { is: 'type'; type: Type }
  /** A value that gets a name on the way: `found is User user`, `(n := len(a))`. */
  | { is: 'called'; name: string; of: Expression; type?: Type }
  /** `app = module.exports = make()`: what is put somewhere is a value, too. */
  | { is: 'put'; to: Expression; value: Expression }
  /** Statements with a value: one of those that they `give`, or a list of all. What `leaves` returns from the function. */
  | { is: 'block'; body: Statement[]; gives?: 'all'; leaves?: boolean }
  /**
   * Anything else: its parts still may do something. An operator that compares numbers is named; with `isIn`, whether the
   * first is among those of the second, and with `isThing`, whether it is one of that class.
   */
  | {
      is: 'other'
      parts: Expression[]
      gives?: 'boolean' | 'number'
      compares?: string
      isIn?: true
      isThing?: true
      /** Whether there is such a thing at all. */
      isThere?: true
      /** Whether a value is of this type. */
      fits?: Fit
    }

export interface Fit {
  of: Expression
  types: Type[]
  /** In Go, `any(value)` only forgets of which type that is. */
  isGiven?: boolean
}

export interface Argument {
  name?: string
  value: Expression
  /** `...list`, `**options` */
  spread?: boolean
}

/** Without a key the value's own members are taken over. */
export interface Entry {
  key?: Expression
  value: Expression
}

export type Pattern =
  | string
  | { fields: { key: string; to: Pattern; value?: Expression }[]; rest?: string }
  /** With `rest`, the last one gets all that is left. */
  | { items: (Pattern | null)[]; rest?: true }

export type Statement =
  /** A fixed one never gets another value. `told` is the type that a comment names, for where the code tells none. */
  | { is: 'let'; to: Pattern; type?: Type; value?: Expression; fixed?: boolean; told?: Type }
  | { is: 'set'; to: Expression; value: Expression }
  | { is: 'do'; value: Expression }
  | { is: 'return'; value?: Expression }
  | { is: 'give'; value: Expression }
  /** Without a value, the rest of a loop's body is left out, or what was caught is thrown `again`. */
  | { is: 'throw'; value?: Expression; again?: true }
  /** `key` is a name for where each thing stands: its place in a list, its key in a map. It may begin with the last one. */
  | { is: 'each'; to: Pattern; key?: string; over: Expression; body: Statement[]; isBack?: true }
  /**
   * `maybe` when it may be passed over, like the body of a loop. One that `catches` runs when a line before it fails, and
   * may have a name for the error; with `errors`, only for those of these types, which then stay within.
   */
  | {
      is: 'block'
      body: Statement[]
      maybe?: boolean
      /** One of the blocks in it runs, as the cases of a switch by type. */
      hasCases?: true
      /** One of these cases. */
      fits?: Fit
      catches?: string
      errors?: Type[]
    }
  /** The first way whose test holds is taken; one without a test always is. */
  | { is: 'ways'; ways: Way[] }
  | { is: 'function'; code: FunctionCode }
  | { is: 'type'; code: TypeCode }
  /** Files of these names run here, if they have not done so before. */
  | { is: 'load'; from: string[] }

export interface Way {
  when?: Expression
  body: Statement[]
}

/** A decorator, annotation, attribute or tag. */
export interface Mark {
  name: string
  args: Argument[]
  line: number
  /** Where a mark is a call like any other, such as `@app.get('/')`. */
  value?: Expression
}

export interface Parameter {
  name: string
  to?: Pattern
  type?: Type
  /** The same in its documentation. */
  told?: Type
  value?: Expression
  optional?: boolean
  /** All other arguments, or all other named ones: `**options`. */
  rest?: true | 'named'
  marks: Mark[]
}

export interface FunctionCode {
  name: string
  /** Names that stand for other types. */
  types?: string[]
  parameters: Parameter[]
  returns?: Type
  /** What its documentation says that it returns, where the language has no types. */
  told?: Type
  body: Statement[]
  marks: Mark[]
  doc?: string
  /** Of a method that stands outside of its type. */
  receiver?: { name: string; type: string }
  /** Belongs to the type itself, not to its objects. */
  fixed?: boolean
  /** No method of a type, yet `this` in it is whatever it is called on. */
  hasThis?: boolean
  exported?: boolean
  hidden?: boolean
  /** A property that is computed when it is read. */
  computed?: boolean
  line: number
  lastLine: number
}

export interface TypeCode {
  sort: 'class' | 'interface' | 'enum' | 'alias'
  name: string
  /** Names that stand for other types. */
  parameters: string[]
  bases: Type[]
  /** Those of the bases whose fields are not written as JSON. */
  unwritten?: readonly Type[]
  fields: Field[]
  methods: FunctionCode[]
  /** Types defined inside it. */
  inner: TypeCode[]
  /** What an alias stands for. */
  type?: Type
  /** There are only things of the types that build on it. */
  abstract?: boolean
  /** C#: other files may have more of it. */
  partial?: boolean
  marks: Mark[]
  doc?: string
  exported?: boolean
  line: number
  lastLine: number
}

export interface Field {
  name: string
  type?: Type
  value?: Expression
  /** The value is computed at each read. */
  computed?: boolean
  optional?: boolean
  fixed?: boolean
  hidden?: boolean
  /** Java: it is `public`, or a component of a record. */
  exported?: boolean
  /** PHP: only a comment above its class names it. */
  isTold?: true
  marks: Mark[]
  doc?: string
}

export type Type =
  | { is: 'named'; name: string; of: Type[] }
  | { is: 'list'; of: Type }
  | { is: 'map'; of: Type }
  | { is: 'object'; fields: Field[] }
  | { is: 'either'; of: Type[] }
  | { is: 'all'; of: Type[] }
  /** Its items may have names of their own: `(List<Car> cars, int total)`. */
  | { is: 'tuple'; of: Type[]; names?: (string | undefined)[] }
  | { is: 'exactly'; value: string | number | boolean }
  | { is: 'nullable'; of: Type }
  /** The type that a value has: `typeof config`. */
  | { is: 'of-value'; value: Expression }
  /** `User['name']`, and without a name what any member is: `(typeof kinds)[number]` */
  | { is: 'part'; of: Type; name?: string }
  /** A function that takes these. */
  | { is: 'function'; of: Type[]; gives?: Type }
  | { is: 'unknown' }

export const named = (name: string, of: Type[] = []): Type => ({ is: 'named', name, of })
export const nothing: Expression = { is: 'other', parts: [] }

/** `const { [KEY_HEADER]: key } = request.headers`: the variable that holds the name of this field. */
export const variableOf = (key: string): string | undefined => /^\[(\w+)\]$/.exec(key)?.[1]

/** What the `return` statements of these lines give, as it is written. */
export const returnedIn = (part: unknown): unknown[] => {
  if (Array.isArray(part)) return part.flatMap(returnedIn)
  if (!isRecord(part) || part.is === 'function') return []
  return part.is === 'return' ? [part.value] : Object.values(part).flatMap(returnedIn)
}
