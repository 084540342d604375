import type { JsonObject } from '../../base/record'
import type { FunctionCode, SourceCode, Type, TypeCode } from '../code'
import type { LanguageId } from '../languages/languages'
import { pathOfPattern } from './pattern-path'

/** A source file as a part of its program. */
export interface Module {
  path: string
  language: LanguageId
  code: SourceCode
  /** Its own names; those of its neighbours and imports are looked up from here. */
  scope: Scope
  /** A type may be called like a value. */
  types: Map<string, Located<'type'>>
  /** Types of C# that differ only in what stands in their brackets, as `Endpoint\`2`. */
  generic: Map<string, Located<'type'>>
  /** Methods that are defined outside of their types, as `Type.method`. */
  methods: Map<string, FunctionCode>
  /** Files run once, and some import each other while they do. */
  state: 'fresh' | 'running' | 'done'
  /** What importing the file gives, in languages where a file has a value. */
  result?: Value
  /** Values that are evaluated on demand. */
  later: Map<string, () => Value>
  /** Modules inside of it, of which only Rust has any. */
  inner: Map<string, Module>
  parent?: Module
}

/** A type, and the file in which it is written: its names mean what they mean there. */
export interface Typed {
  type: Type
  module: Module
  /** The types that type parameters stand for. */
  bound?: ReadonlyMap<string, Typed>
}

/** What a query, a path and headers bring, unless the code makes something else of it. */
export const texts: JsonObject = { type: 'string' }

/**
 * Something that a request brings: its query, a parameter, its body or a part of that. What the code does with it
 * tells what it is.
 */
export class Input {
  item: Input | undefined
  /** The type that the code treats it as. */
  schema: JsonObject | undefined
  typed: Typed | undefined
  required: boolean | undefined
  /** `if 'code' in request.args`: what is done then says whether it may be left out. */
  isTested = false
  /** The code declares its type: how it is used later says no more. */
  isDeclared = false
  /** Its items have names that only the running program knows. */
  isMap = false
  /** The code takes it for things of several kinds. */
  isMixed = false
  /** The variables of Go that it was read into. */
  readonly into = new Set<Value>()
  /** Handed on as a whole to where we can't follow. */
  isPassedOn = false
  /** All of its members are known, wherever it goes. */
  isWhole = false
  /** Besides what its schema names, there is whatever the code reads of it. */
  takesMore = false
  /** What the program has put there itself: `request.body.owner = request.user.id`. */
  readonly written = new Map<string, Value>()
  /** Parts that the program has read and put back in another form: `query.page = Number(query.page)`. */
  readonly renewed = new Set<string>()
  /** Of these, what middleware has converted for all routes, and the current one may never read. */
  readonly aside = new Map<string, Input>()
  /** A member of another one. */
  isPart = false
  /** The request was sent without it. */
  isAbsent = false
  /** It has no members of these names. */
  lacks: RegExp | undefined
  /** How the name of a member is sent, where the code writes it otherwise. */
  sentAs: ((name: string) => string) | undefined

  /**
   * @param usual what a part of it is unless the code says more: a query has texts, a body anything
   * @param members those of another one, of which this shows a part: the files of a form
   */
  constructor(
    public usual?: JsonObject,
    readonly members = new Map<string, Input>(),
  ) {}

  get(written: string): Input {
    const name = this.sentAs?.(written) ?? written
    let member = this.members.get(name) ?? this.aside.get(name)
    if (member) this.members.set(name, member)
    else {
      member = new Input()
      member.isPart = true
      member.isAbsent = this.isAbsent || this.lacks?.test(name) === true
      if (this.usual) member.schema = this.usual
      this.members.set(name, member)
    }
    return member
  }

  get any(): Input {
    if (!this.item) {
      this.item = new Input()
      this.item.holder = this
    }
    this.item.isAbsent = this.isAbsent
    return this.item
  }

  /** The input that this is any item of. */
  holder: Input | undefined

  /** `for (const [name, one] of all) copy[name] = one`: a loop that copies all of it reads no parameter yet. */
  copied(): Input {
    // `copy[name] = one ?? ''` only says that each is a text.
    const isText = this.item?.schema?.type === 'string' && !this.item.isPassedOn
    if (!this.item?.isUsed || isText) this.item = undefined
    return this
  }

  /** The code converts it from the text that it arrives as. */
  becomes(schema: JsonObject): void {
    if (this.isDeclared || this.isMixed) return
    // `settings[name]` is a text for some names, and a number for others.
    this.isMixed = this.holder?.isMap === true && (this.schema?.type ?? schema.type) !== schema.type
    if (this.isMixed) {
      this.schema = undefined
      return
    }
    const isCounted = this.schema?.type === 'number' && schema.type === 'integer'
    if (!this.schema || this.schema.type === 'string' || isCounted) {
      const { type: _, ...limits } = this.schema ?? {}
      this.schema = { ...schema, ...limits }
    }
  }

  /** `name = 'none'`, `page === 1`: a default, or a value that it is compared with, has the same type. */
  resembles(value: Value | undefined): void {
    const isOpen = !this.typed && this.members.size === 0 && !this.item
    if (!value || !isOpen) return
    if (value.is === 'input' && value.input.isPart) this.alike ??= value.input
    if (value.is === 'text') this.becomes(texts)
    else if (value.is === 'list') {
      // Several parameters of one name are as many texts.
      if (this.schema === texts) this.any.schema = texts
      if (this.schema === texts) this.schema = undefined
      void this.any
    } else if (value.is === 'constant' && value.value !== null)
      this.becomes({ type: typeof value.value === 'number' ? 'number' : 'boolean' })
  }

  /** Another one that it is compared with: `password !== repeated`. */
  alike: Input | undefined

  /** The input is a single text, not a list of them. */
  single(): Value {
    this.item = undefined
    this.schema = texts
    return { is: 'input', input: this }
  }

  /** Whether the code has said more of it than where it comes from. */
  get isSaid(): boolean {
    return this.isWhole || (this.schema !== undefined && this.schema !== texts)
  }

  /** No code tells what it is. */
  get isUntold(): boolean {
    return !this.isSaid && !this.typed && this.members.size === 0 && !this.item
  }

  get isUsed(): boolean {
    return this.members.size > 0 || Boolean(this.schema ?? this.typed ?? this.item) || this.isPassedOn
  }
}

const written = 'data as text'
/** `JSON.stringify(order)`: a text, unless it is the whole of an answer or is read again. */
export const asText = (value: Value): Value => outside(written, { data: value })
export const dataInText = (value: Value | undefined): Value | undefined =>
  value?.is === 'outside' && value.path === written ? (value.data as Value) : undefined

/** `'' if payload is None else json.dumps(payload)`: beside that, the answer may be empty. */
export function dataAnswered(value: Value | undefined): Value | undefined {
  if (value?.is !== 'either') return dataInText(value)
  const all = value.of.filter((one) => one.is !== 'text' || one.text !== '').map(dataInText)
  return all.length > 0 && !all.includes(undefined) ? eitherOf(all) : undefined
}

/** What stands directly in a value, where a whole request may be looked for. */
function* within(value: Value): Iterable<Value | undefined> {
  if (value.is === 'list') yield* value.items
  else if (value.is === 'either') yield* value.of
  else if (value.is === 'outside') yield dataInText(value)
  else if (value.is === 'object') {
    yield* value.members.values()
    if (value.like) yield* value.like
  }
}

/** All that a request brings in one place, within something else: `{ body: JSON.stringify(order) }`. */
export function wholesIn(value: Value | undefined): Input[] {
  const found: Input[] = []
  let level = value ? [value] : []
  // The parts of a program hold each other: each of them is looked at once.
  const seen = new Set(level)
  for (let depth = 0; depth <= 5 && level.length > 0; depth++) {
    const next: Value[] = []
    for (const one of level) {
      if (one.is === 'input' && !one.input.isPart && !one.input.holder) found.push(one.input)
      for (const part of within(one)) {
        if (!part || seen.has(part)) continue
        seen.add(part)
        next.push(part)
      }
    }
    level = next
  }
  return found
}
/** `for name, value := range order`: a map of Go that a body was read into may have any names. */
export function takeWhole(value: Value): void {
  const [from] = (value.is === 'object' && value.like) || []
  if (from?.is === 'input') from.input.isPassedOn = true
}
export const holdsWhole = (value: Value | undefined, input: Input): boolean => wholesIn(value).includes(input)

/** What we know of a value without running the program. */
export type Value =
  /** Parts that only the running program knows stand in it as holes; `holds` is such a part that stands there alone. */
  | { is: 'text'; text: string; holds?: Value; isSure?: true }
  | { is: 'constant'; value: number | boolean | null; isSure?: true; isSilent?: true }
  /** `each` is what any other member holds; an open one may have members that we don't know. */
  | {
      is: 'object'
      members: Map<string, Value>
      each?: Value
      open?: boolean
      /** All of its members are known, and none is added later. */
      isWhole?: true
      /** It is empty until something is found: `const found = {}`, `found ?? {}`. */
      isBegun?: true
      /** A map of Go that an answer was made with, without anything in it. */
      isEmpty?: true
      type?: Typed
      /** It has the members of these, too. */
      like?: Value[]
      /** Members that it has only if some branch was taken. */
      optional?: Set<string>
      /** How many branches around the place where it was made may not be taken. */
      doubts?: number
      /** Keys that are no texts, by the names that we give them: `views[(Shop, 'public')] = view`. */
      keys?: Map<string, Value>
    }
  /** The items of an open list stand for any number of their kind. */
  | {
      is: 'list'
      items: Value[]
      open?: boolean
      /** Items after this many may be missing. */
      sure?: number
      /** It surely has an item. */
      isSure?: true
      /** An object was written with it empty: `{ users, archived: [] }`. */
      isEmpty?: true
      /** An `Optional` or the like holds it as one thing. */
      isHeld?: true
      /** The rest parameter of a call without further arguments. */
      isNone?: true
      isTuple?: true
    }
  /** One without a name of its own is called like the variable that it was put into. */
  | {
      is: 'function'
      code: FunctionCode
      scope: Scope
      self?: Value
      name?: string
      /** The names of the packages' functions that it was wrapped in. */
      within?: string
      /** The function whose name and parameters it shows as its own: `@functools.wraps(view)`. */
      wraps?: Located<'function'>
      /** The types that its type parameters stand for. */
      bound?: ReadonlyMap<string, Typed>
    }
  /** A type that is defined in a function has the scope of that function. */
  | { is: 'type'; code: TypeCode; module: Module; statics: Map<string, Value>; scope?: Scope }
  /**
   * `variant` is the choice of an enumeration, if known, and `held` what that holds; `field` the field that a text was read
   * from. `row`: what a query asked for of it.
   */
  | {
      is: 'instance'
      typed: Typed
      variant?: string
      held?: Value
      field?: string
      row?: Row
      mayBeNone?: boolean
    }
  /** Only its schema is known. If that comes from a type, the value may have more members. */
  | { is: 'shaped'; schema: JsonObject; isTyped?: true }
  /** It came with a request. */
  | { is: 'input'; input: Input }
  | { is: 'module'; modules: readonly Module[] }
  | Outside
  | { is: 'either'; of: Value[] }
  | { is: 'unknown' }

/** What a query wants of a table: of its columns, where it names them, and of others that belong to it. */
export interface Row {
  columns?: ReadonlySet<string>
  related: ReadonlyMap<string, Row>
  /** A statement of SQL has given it: columns that the type lets out are null there. */
  isOfStatement?: true
}

/** Something of a package that is no part of the project, by its name: `express.Router`. */
export interface Outside {
  is: 'outside'
  path: string
  /** The object that it is a member of. */
  self?: Value
  /** The arguments of the unknown function that made it. */
  args?: readonly Value[]
  /** The name of that function, where `path` is the name of its type. */
  maker?: string
  /** What the code for a framework or a library has noted of it. */
  data?: unknown
  /** What a loop over it goes through: the items of a list, if it is one. */
  each?: Value
  types?: readonly Typed[]
}

export type Located<Kind extends Value['is']> = Extract<Value, { is: Kind }>

/** The function whose name and parameters are shown for this one: the wrapped one, where it is a wrapper. */
export const shownBy = (one: Located<'function'>): Located<'function'> =>
  one.wraps ? shownBy(one.wraps) : one

export const unknown: Value = { is: 'unknown' }

/** An error of Go that is surely there, whatever it says. */
export const errorFound: Value = { is: 'outside', path: 'errors.New()', data: 'made' }

/** `errors.NotFound("order")` of a package is one, too, unless it is made of another one, which may be none. */
export const isSureError = (value: Value | undefined): boolean =>
  value?.is === 'outside' && /^errors\.(?!Wrap|With|Unwrap|Join|Is|As)\w+\(\)/.test(value.path)

const errorOrNone: Value = { is: 'shaped', schema: texts }
/** `undefined` of a script: surely nothing, and no part of what is written as JSON. */
export const unset: Value = { is: 'constant', value: null, isSure: true }
/** A member that no known code has set: a test of it fails, but an answer may still have it. */
export const lacking: Value = { is: 'constant', value: null, isSure: true }
/** `user ? user.id : null`, where `user` is unknown: says nothing of the value, but an answer may hold one. */
export const atLeastNothing: Value = { is: 'constant', value: null }
/** What a function gives that has no `return`: `undefined` in a script, which writes nothing as JSON. */
export const silence = (): Value => ({ is: 'constant', value: null, isSilent: true })
export const isUndefined = (value: Value | undefined): boolean => value === unset || value === lacking
export const text = (value: string): Value => ({ is: 'text', text: value })
/** A text that holds for all of what is being followed, such as the method of a request: tests of it are decided. */
export const sure = (value: string): Value => ({ is: 'text', text: value, isSure: true })
/** The outcome of a test that does not depend on how the program runs. */
export const decided = (value: boolean): Value => ({ is: 'constant', value, isSure: true })
export const constant = (value: number | boolean | null): Value => ({ is: 'constant', value })
export const shaped = (schema: JsonObject): Value => ({ is: 'shaped', schema })
export const outside = (path: string, rest: Partial<Outside> = {}): Outside => ({
  is: 'outside',
  path,
  ...rest,
})
/** A list that is added to itself in a loop would have no end. */
const mostItems = 500
export const list = (items: Value[], open?: boolean): Value => ({
  is: 'list',
  items: items.length > mostItems ? items.slice(0, mostItems) : items,
  ...(open && { open }),
})
/** `Optional<List<Car>>` holds all cars as one thing. */
export const asOne = (value: Value): Value => (value.is === 'list' ? { ...value, isHeld: true } : value)
/** What is held like that, as it stands by itself. */
export function wholeIn(value: Value): Value {
  if (value.is !== 'list' || !value.isHeld) return value
  const { isHeld, ...whole } = value
  return whole
}
export const addTo = ({ items }: Located<'list'>, values: readonly Value[]): void => {
  items.push(...values.slice(0, mostItems - items.length))
}
export const object = (members: Iterable<readonly [string, Value]>): Located<'object'> => ({
  is: 'object',
  members: new Map(members),
})

/** Whether it tells more than that there is something. */
export const isKnown = (value: Value | undefined): value is Value =>
  value !== undefined &&
  value.is !== 'unknown' &&
  !(value.is === 'outside' && !value.data && value.path.includes('()')) &&
  !(value.is === 'either' && !value.of.some(isKnown))

/** The most alternatives that are kept of one value: each branch of a program could double them. */
export const mostChoices = 24

export const isNothing = (value: Value | undefined): boolean =>
  value?.is === 'constant' && value.value === null

/** `return nil, err`, `return "", err`: a function that puts a program together has many of these. */
const isFailure = ({ items }: Located<'list'>) =>
  items.length > 1 &&
  !items.slice(1).some(isStatus) &&
  ((isNothing(items[0]) && !isResult(items.at(-1))) || (isEmptyText(items[0]) && isError(items.at(-1))))
/** `return nil, Page{Items: found}`, where the error comes first */
const isResult = (value: Value | undefined) =>
  value?.is === 'object' &&
  value.members.size > 0 &&
  value.type?.type.is === 'named' &&
  !/err|fault|problem|fail|exception/i.test(value.type.type.name)
/** `return '', 204`, `return '', HTTPStatus.NO_CONTENT`, `return nil, err, http.StatusNotFound` */
const isStatus = (value: Value | undefined) =>
  (value?.is === 'constant' && Number(value.value) >= 100) ||
  (value?.is === 'outside' && /\b(?:HTTPStatus\.|http\.Status[A-Z])\w+$/.test(value.path))
const isEmptyText = (value: Value | undefined) => value?.is === 'text' && value.text === ''
const isError = (value: Value | undefined) => !isNothing(value) && value?.is !== 'text'

/** The number of members or items. */
export const sizeOf = (value: Value | undefined): number =>
  value?.is === 'object' ? value.members.size : value?.is === 'list' ? value.items.length : 0

const isEmptyList = (value: Value) => value.is === 'list' && value.items.length === 0

/** One of these values; unknown ones are left out if others are known. */
export function eitherOf(values: readonly (Value | undefined)[]): Value {
  const only = values[0]
  if (only && only.is !== 'either' && values.every((value) => value === only)) return only
  const flat: Value[] = []
  for (const value of values)
    for (const one of allOf(value)) flat.push(values.length > 1 && isSureError(one) ? errorOrNone : one)
  // `&Server{}` beside a whole one comes with an error.
  const isWhole = flat.some((value) => value.is === 'object' && value.members.size > 0)
  const known = flat.filter(
    (value) =>
      isKnown(value) && !(isWhole && value.is === 'object' && value.type && value.members.size === 0),
  )
  const telling = known.filter((value) => !isNothing(value) && !(value.is === 'list' && isFailure(value)))
  const isOpen =
    telling.length === 0 &&
    known.length > 0 &&
    known.length < flat.length &&
    known.every((value) => isNothing(value) && !isUndefined(value))
  if (isOpen) return atLeastNothing
  const best = telling.length > 0 ? telling : known.length > 0 ? known : flat
  // `if (handlers.length === 0) return []`: what is in a list says more than that there may be none.
  const inOrder = best.some(isEmptyList)
    ? best.toSorted((one, other) => +isEmptyList(one) - +isEmptyList(other))
    : best
  const [first = unknown, ...rest] = [...new Set(inOrder)].slice(0, mostChoices)
  return rest.length === 0 ? first : { is: 'either', of: [first, ...rest] }
}

export const oneOf = (value: Value | undefined): Value =>
  value?.is === 'either' ? (value.of[0] ?? unknown) : (value ?? unknown)

export const allOf = (value: Value | undefined): Value[] =>
  value?.is === 'either' ? value.of : value ? [value] : []

const [holeStart, holeEnd] = ['\u0001', '\u0002']

/** A placeholder in a text for a part that is known only at run time. */
export const hole = (name: string): string => `${holeStart}${name}${holeEnd}`
export const holes = /\u0001([^\u0002]*)\u0002/g
export const hasHole = (value: string): boolean => value.includes(holeStart)
export const endsInHole = (value: string): boolean => value.endsWith(holeEnd)

/** The text that a value surely is. */
export function textOf(value: Value | undefined): string | undefined {
  if (value?.is !== 'either') return value && textOfOne(value)
  // `process.env.BASE ?? '/api'` is '/api' while the variable is unset.
  for (const one of value.of) {
    const said = textOfOne(one)
    if (said !== undefined) return said
  }
  return undefined
}

function textOfOne(one: Value): string | undefined {
  if (one.is === 'text') return one.text
  if (one.is === 'constant' && typeof one.value === 'number') return String(one.value)
  return one.is === 'shaped' && typeof one.schema.default === 'string' ? one.schema.default : undefined
}

/** What these do with a text says nothing of what it is: `base_url.rstrip('/')`. */
export const changesText = /^(?:[lr]?strip|trim\w*|replace\w*|to_?(?:str|lower|upper)\w*|lower|upper)$/i

/** A text that is part of a path: a hole when only the running program knows it. */
export function pathIn(value: Value | undefined): string {
  const said = textOf(value)
  if (said !== undefined || value === undefined) return said ?? ''
  const one = oneOf(value)
  const names = one.is === 'outside' ? one.path.replaceAll('()', '').split('.') : []
  const field = one.is === 'instance' ? one.field : undefined
  return patternIn(one) ?? hole(names.findLast((name) => !changesText.test(name)) ?? field ?? 'path')
}

/** The path that a regular expression means, as scripts may write it. */
const patternIn = (one: Value): string | undefined =>
  one.is === 'outside' && one.path === 'pattern' ? pathOfPattern(plainTextOf(one.args?.[0]) ?? '') : undefined

/** Whether an argument that may be a path or a handler is a path. */
export function isPath(value: Value | undefined): boolean {
  const one = oneOf(value)
  return (
    textOf(value) !== undefined || (one.is === 'outside' && /^(?:process\.env\.|pattern$)/.test(one.path))
  )
}

/** The text without doubt: one with holes is none. */
export function plainTextOf(value: Value | undefined): string | undefined {
  const found = textOf(value)
  return found !== undefined && !hasHole(found) ? found : undefined
}

export const membersOf = (value: Value | undefined): ReadonlyMap<string, Value> => {
  const one = oneOf(value)
  return one.is === 'object' ? one.members : new Map()
}

/** The key of a member in an object; for keys that are no texts, a text that tells them apart. */
export function keyOf(value: Value): string | undefined {
  const one = oneOf(value)
  if (one.is === 'type') return `${one.module.path} ${one.code.name}`
  if (one.is === 'constant') return String(one.value)
  if (one.is === 'outside' && !one.path.includes('(')) return one.path
  if (one.is !== 'list' || one.open) return textOf(value)
  const parts = one.items.map(keyOf)
  return parts.includes(undefined) ? undefined : `(${parts.join()})`
}

/** The keys of an object's members. */
export const keysOf = (value: Value | undefined): Value[] => {
  const one = oneOf(value)
  return one.is === 'object' ? [...one.members.keys()].map((name) => one.keys?.get(name) ?? text(name)) : []
}

export const itemsOf = (value: Value | undefined): Value[] => {
  const one = oneOf(value)
  return one.is === 'list' ? one.items : []
}

export const isTrue = (value: Value | undefined): boolean => {
  const one = oneOf(value)
  return one.is === 'constant' && one.value === true
}

export const isFalse = (value: Value | undefined): boolean => {
  const one = oneOf(value)
  return one.is === 'constant' && one.value === false
}

/** Names and their values, within those around them. */
export class Scope {
  readonly names = new Map<string, Value>()
  /** Names that were not assigned again: arguments, and items of a loop. */
  #given: Set<string> | undefined
  /** Names that can't be assigned again. */
  #fixed: Set<string> | undefined
  #there: Set<string> | undefined
  /** What tests around this say of members: `error.Status`. */
  told: ReadonlyMap<string, Value> | undefined

  constructor(
    readonly module: Module,
    readonly parent?: Scope,
    /** What `this` is. */
    readonly self?: Value,
    private bound?: Typed['bound'],
  ) {
    this.told = parent?.told
  }

  /** Gives the name of a type a meaning in this scope. */
  mean(name: string, typed: Typed): void {
    this.bound = new Map([...(this.types ?? []), [name, typed]])
  }

  /** The meanings of type parameters in this scope. */
  get types(): Typed['bound'] {
    return this.bound ?? this.parent?.types
  }

  find(name: string): Value | undefined {
    for (let scope: Scope | undefined = this; scope; scope = scope.parent) {
      const found = scope.names.get(name)
      if (found) return found
    }
    return undefined
  }

  /** Sets a variable in the scope that declares it, or in this one. */
  set(name: string, value: Value): void {
    for (let scope: Scope | undefined = this; scope; scope = scope.parent) {
      if (!scope.names.has(name)) continue
      if (scope.#seen?.delete(name)) {
        scope.names.delete(name)
        continue
      }
      scope.#given?.delete(name)
      // `function close() { store = null }`: what a program has while it runs counts.
      const isClosed = scope !== this && scope === scope.module.scope && isNothing(value)
      if (!isClosed || isNothing(scope.names.get(name))) scope.names.set(name, value)
      return
    }
    this.names.set(name, value)
  }

  /** Names that are seen here as a test has left them; they belong to a scope around this one. */
  #seen: Set<string> | undefined

  see(name: string, value: Value): void {
    const isOwn = this.#has(name)
    this.names.set(name, value)
    if (isOwn) return
    this.#seen ??= new Set()
    this.#seen.add(name)
  }

  #has(name: string): boolean {
    return this.names.has(name) && this.#seen?.has(name) !== true
  }

  give(name: string, value: Value): void {
    this.names.set(name, value)
    this.keep(name)
  }

  /** Notes that a variable has the value that it was given, until it is assigned again. */
  keep(name: string): void {
    this.#given ??= new Set()
    this.#given.add(name)
  }

  /** Whether a name surely has the value that we know: it was not assigned anything else. */
  isGiven(name: string): boolean {
    for (let scope: Scope | undefined = this; scope; scope = scope.parent) {
      if (scope.#has(name)) return scope.#given?.has(name) === true
    }
    return false
  }

  /** Notes that an argument is something, whatever it is. */
  keepThere(name: string): void {
    this.#there ??= new Set()
    this.#there.add(name)
  }

  isThere(name: string): boolean {
    for (let scope: Scope | undefined = this; scope; scope = scope.parent)
      if (scope.#has(name)) return scope.#there?.has(name) === true && scope.isGiven(name)
    return false
  }

  fix(name: string, value: Value): void {
    this.names.set(name, value)
    this.#fixed ??= new Set()
    this.#fixed.add(name)
  }

  isFixed(name: string): boolean {
    for (let scope: Scope | undefined = this; scope; scope = scope.parent) {
      if (scope.#has(name)) return scope.#fixed?.has(name) === true
    }
    return false
  }

  /** The value of `this` in this scope, then in the scopes around it. */
  *objects(): Generator<Value> {
    for (let scope: Scope | undefined = this; scope; scope = scope.parent) if (scope.self) yield scope.self
  }

  get object(): Value | undefined {
    return this.objects().next().value
  }
}

/** A type as it is meant here, where names may stand for others. */
export const typedIn = ({ module, types }: Scope, type: Type): Typed => ({ type, module, bound: types })

export const isPartOfFramework = (value: Value | undefined) =>
  value?.is === 'outside' && value.data !== undefined

/** One that a class of the program has made. */
export const instanceOf = ({
  code,
  module,
}: Pick<Located<'type'>, 'code' | 'module'>): Located<'instance'> => ({
  is: 'instance',
  typed: { type: { is: 'named', name: code.name, of: [] }, module },
})
