import type { FunctionCode, Parameter, Type, TypeCode } from '../../code'
import { classOf } from '../../frameworks/marks'
import { hasOwnNames } from '../../program/members'
import type { Located, Scope, Value } from '../../program/values'
import { type Given, isEmpty, missing, Names, type Of, plain, type Thing, textIn, unknown } from './things'
import type { Way } from './way'

/** Caches what the members of each value are. */
const meanings = new WeakMap<Value, Map<string, Value>>()

/** The same for the classes that each one builds on. */
const lineages = new WeakMap<TypeCode, readonly Located<'type'>[]>()
const methodsByName = new WeakMap<TypeCode, Map<string, readonly FunctionCode[]>>()

const isMaker = /^(?:constructor|__init__|__construct)$/

const deepestBase = 40
const mostItems = 20

/** Members of a failed lookup that may still be set: they say why it failed. */
const tellsOfError = /^(?:err(?:or)?s?|invalid|fail\w*|expired|reason|message|is(?:Anonymous|Guest))$/

const catchesAll = /^(?:Throwable|(?:Base)?Exception|Error|RuntimeException)$/
/** What packages build all errors on that are answers: `Forbidden`, `NotFound`. */
const catchesAnswers = /^(?:HTTP|API)Exception$/i
const shortName = (path: string) => path.split(/[.\\]/).at(-1)!

const takes = {
  string: /^(?:string|CharSequence|object|[A-Z])$/i,
  number: /^(?:int|integer|long|short|byte|float|double|decimal|number|object|[A-Z])$/i,
  boolean: /^(?:bool|boolean|object|[A-Z])$/i,
}

/** `error(String message)` isn't meant by `error(500)`. */
function mayTake({ type }: Parameter, given: Thing): boolean {
  const kind = given.is === 'plain' ? typeof given.value : undefined
  if (type?.is !== 'named' || (kind !== 'string' && kind !== 'number' && kind !== 'boolean')) return true
  return takes[kind].test(type.name)
}

/** `Abilities::EDIT` */
export const isConstant = /^_?[A-Z][A-Z\d_]+$/

/** A class is the same wherever it is named. */
const ownerIn = (value: Value): unknown => (value.is === 'type' ? value.code : value)

/** The members of objects while one request is handled: the program's own objects may change on the way. */
export class Members {
  readonly #put = new Map<unknown, Map<string, Thing>>()

  constructor(private readonly way: Way) {}

  of(of: Thing, name: string): Thing {
    const found = this.#find(of, name)
    const { language } = this.way
    const isTyped = language.hasZeros && found.is === 'started' && found.value.is === 'instance'
    // A class of a package has it: `$this->auth->user()`
    const isAuth = found.is === 'started' && found.value.is === 'outside' && found.value.path === 'auth'
    return found === unknown || isTyped || isAuth ? (language.named?.(this.way, name) ?? found) : found
  }

  #find(of: Thing, name: string): Thing {
    switch (of.is) {
      case 'plain':
        if (of.isMissed && of.value === undefined)
          return tellsOfError.test(name.toLowerCase()) ? this.#errorOfMissing() : of
        // `context.Request.Path.HasValue`, of what is there
        if (name === 'HasValue') return plain(of.value !== undefined && of.value !== null)
        if (name === 'Value') return of
        if (typeof of.value === 'string') return name === 'length' ? plain(of.value.length) : unknown
        // `defaultService.settings`: no program in Go asks that of nothing, so it has been set meanwhile.
        return this.way.language.hasZeros ? unknown : plain(undefined)
      case 'object': {
        const own = of.members.get(name) ?? of.reads?.(name)
        if (own) return own
        const more = this.way.language.ofObject?.(this.way, of, name)
        if (more) return more
        const method = this.methodOf(of.type, name)
        if (method?.code.computed) return this.way.call({ ...method, self: of }, [])
        if (method) return { ...method, self: of }
        // `status_code = 401` in the class of an error
        for (const type of this.lineage(of.type)) {
          const shared = type.code.fields.find((field) => field.name === name && field.fixed)
          if (shared?.value) return this.way.evaluate(shared.value, new Names(type.module.scope))
        }
        return of.type || of.members.has('...') ? unknown : plain(undefined)
      }
      case 'list':
        if (name === 'length') return plain(of.items.length)
        // `(headers.authorization ?? '').split(' ')[1]`
        return (
          of.items[Number(name)] ??
          this.way.language.ofList?.(of.items, name) ??
          (isEmpty(of.items[0]) ? missing : unknown)
        )
      case 'started':
        return this.#put.get(ownerIn(of.value))?.get(name) ?? this.#ofStarted(of.value, name)
      default:
        return unknown
    }
  }

  /** `db.First(&user, token).Error` */
  #errorOfMissing(): Thing {
    return this.way.language.hasZeros ? { is: 'unknown', isThere: true, isMissed: true } : unknown
  }

  #ofStarted(value: Value, name: string): Thing {
    if (value.is === 'object' && !value.members.has(name) && this.isWhole(value)) return plain(undefined)
    const found = this.#meant(value, name)
    if (found.is === 'function' && !found.self && value.is !== 'module')
      return this.way.started({ ...found, self: value }, true)
    const { areFieldsFixed, hasZeros } = this.way.language
    const isConst =
      value.is === 'module' && value.modules.some(({ scope }) => scope.isFixed(name) || scope.isGiven(name))
    const isSaid =
      value.is === 'outside' || (value.is === 'module' && (found.is === 'text' || found.is === 'list'))
    const isFixed =
      value.is === 'object' || isConstant.test(name) || areFieldsFixed || isConst || (isSaid && hasZeros)
    return this.way.started(found, isFixed === true)
  }

  #meant(value: Value, name: string): Value {
    const { tracer, module } = this.way
    const find = () => tracer.limited(200, () => tracer.member(value, name, module))
    if (value.is === 'outside') return find()
    const known = meanings.get(value) ?? new Map<string, Value>()
    meanings.set(value, known)
    const found = known.get(name) ?? find()
    known.set(name, found)
    return found
  }

  /** `auth({ role })`, `options: Options = {}`: members that such a literal doesn't list are undefined. */
  isWhole({ open, like, each, type }: Located<'object'>): boolean {
    const meaning = type && this.way.tracer.meanings.of(type)
    const isClass = meaning?.is === 'defined' && meaning.code.sort === 'class'
    return !open && !like && !each && !isClass && meaning?.is !== 'foreign'
  }

  put(of: Thing, name: string, value: Thing): void {
    if (of.is === 'object') of.members.set(name, value)
    else if (of.is === 'list') of.items[Math.min(Number(name) || 0, mostItems)] = value
    else if (of.is === 'started') this.keep(ownerIn(of.value), name, value)
  }

  /** Changes something that was there when the program had started. */
  keep(owner: unknown, name: string, value: Thing): void {
    const known = this.#put.get(owner) ?? new Map<string, Thing>()
    this.#put.set(owner, known.set(name, value))
  }

  kept(owner: Scope, name: string): Thing | undefined {
    return this.#put.get(owner)?.get(name)
  }

  /** The class of an object. */
  typeOf(one: Thing | undefined): Located<'type'> | undefined {
    if (one?.is === 'object') return one.type
    return one?.is === 'started' ? classOf(this.way.tracer, one.value) : undefined
  }

  /** The class that makes the rest of an object: the first that this one builds on and that has something to do then. */
  above(type: Located<'type'>): Located<'type'> | undefined {
    const bases = this.#basesOf(type)
    const makes = (one: Located<'type'>) =>
      this.lineage(one).some(({ code }) => code.methods.some(({ name }) => isMaker.test(name)))
    return bases.length > 1 ? (bases.find(makes) ?? bases[0]) : bases[0]
  }

  #basesOf({ code, module }: Located<'type'>): Located<'type'>[] {
    return code.bases.flatMap((type) => {
      const meaning = this.way.tracer.meanings.of({ type, module })
      return meaning.is === 'defined' && meaning.code !== code
        ? [{ is: 'type' as const, code: meaning.code, module: meaning.module, statics: new Map() }]
        : []
    })
  }

  /** A class with all of the program that it builds on, in the order in which a method is looked for. */
  lineage(type: Located<'type'> | undefined, depth = 0): readonly Located<'type'>[] {
    if (!type) return []
    const known = lineages.get(type.code)
    if (known) return known
    const above =
      depth < deepestBase ? this.#basesOf(type).flatMap((one) => this.lineage(one, depth + 1)) : []
    // What several build on comes after all of them.
    const found = [type, ...above].filter(
      ({ code }, at, all) => all.findLastIndex((one) => one.code === code) === at,
    )
    lineages.set(type.code, found)
    return found
  }

  /** All methods of a name that a class has, its own first. */
  #methodsNamed(type: Located<'type'>, name: string): readonly FunctionCode[] {
    const known = methodsByName.get(type.code) ?? new Map<string, readonly FunctionCode[]>()
    methodsByName.set(type.code, known)
    const found =
      known.get(name) ??
      this.lineage(type).flatMap(({ code }) => code.methods.filter((method) => method.name === name))
    known.set(name, found)
    return found
  }

  /** What a method means by a name that its class declares: `find(token)` for `this.find(token)`. */
  declared(self: Thing | undefined, name: string): Thing | undefined {
    for (const one of this.lineage(self && this.typeOf(self))) {
      const method = one.code.methods.find((method) => method.name === name)
      const names = new Names(one.scope ?? one.module.scope)
      if (method?.fixed) return { is: 'function', code: method, names, self: { is: 'started', value: one } }
      if (method || one.code.fields.some((field) => field.name === name)) return this.way.member(self!, name)
    }
    return undefined
  }

  /** Whether a name without `this` means a field of that object. */
  hasField(self: Thing | undefined, name: string): boolean {
    const all = this.lineage(self && this.typeOf(self))
    return all.some(({ code }) => code.fields.some((field) => field.name === name))
  }

  /** @param after the class whose method asks for that of the next one */
  methodOf(
    type: Located<'type'> | undefined,
    name: string,
    after?: Located<'type'>,
  ): Of<'function'> | undefined {
    const all = this.lineage(type)
    const start = after ? all.findIndex(({ code }) => code === after.code) + 1 : 0
    for (const one of all.slice(start)) {
      const code = one.code.methods.find((method) => method.name === name && !method.fixed)
      if (code) return { is: 'function', code, names: new Names(one.scope ?? one.module.scope) }
    }
    return undefined
  }

  /** In Java and C#, a method may have namesakes that take other arguments. */
  overload({ code, names }: Of<'function'>, self: Thing | undefined, args: Given): FunctionCode {
    if (!hasOwnNames(names.scope.module)) return code
    const type = self && this.typeOf(self)
    const all = type ? this.#methodsNamed(type, code.name) : []
    if (!all.includes(code)) return code
    const namesakes = all.filter(({ parameters }) => parameters.length === args.length)
    if (namesakes.length < 2) return namesakes[0] ?? code
    const fitting = namesakes.filter(({ parameters }) =>
      parameters.every((one, at) => mayTake(one, args[at]!) && this.#isMeantFor(one, args[at]!)),
    )
    // `error(problem.getMessage())`: what a package gives is of no class of the program.
    const { module } = names.scope
    const isOwn = ({ type }: Parameter, at: number) =>
      args[at] === unknown && type && this.way.tracer.meanings.of({ type, module }).is === 'defined'
    return fitting.find(({ parameters }) => !parameters.some(isOwn)) ?? fitting[0] ?? code
  }

  /** `Who(HttpRequest request)` isn't meant by `Who(context)`. */
  #isMeantFor({ type }: Parameter, given: Thing): boolean {
    const isNamed = type?.is === 'named' && given.is === 'object'
    return !isNamed || this.way.language.isOf?.(given, shortName(type.name)) !== false
  }

  /** The class that defines one of these methods, if an object is of it. */
  definer(self: Thing | undefined, codes: readonly FunctionCode[]): Located<'type'> | undefined {
    for (const code of codes.toReversed())
      for (const one of this.lineage(this.typeOf(self))) if (one.code.methods.includes(code)) return one
    return undefined
  }

  /** Whether `catch (NotFound error)` is for this error; any may be if its type is unknown. */
  isCaught(error: Thing, types: readonly Type[] | undefined): boolean {
    const own = error.is === 'object' ? error.members.get('name') : undefined
    // `raise Forbidden`, the class itself
    const named = error.is === 'started' && error.value.is === 'outside' ? error.value.path : textIn(own)
    const thrown = this.typeOf(error)?.code.name ?? named
    if (!types || types.length === 0 || !thrown) return true
    const names = types.map((one) => (one.is === 'named' ? shortName(one.name) : ''))
    if (this.lineage(this.typeOf(error)).some((one) => names.includes(one.code.name))) return true
    if (named !== undefined && names.some((name) => catchesAnswers.test(name))) return true
    return names.includes(shortName(thrown)) || names.some((name) => catchesAll.test(name))
  }

  /** `error instanceof NotFound`, for an error created on this execution path */
  isOf(of: Thing | undefined, type: Thing | undefined): boolean | undefined {
    if (of?.is !== 'object' || type?.is !== 'started') return undefined
    const { value } = type
    const [named] = value.is === 'outside' ? (value.types ?? []) : []
    const name =
      value.is === 'type'
        ? value.code.name
        : named?.type.is === 'named'
          ? shortName(named.type.name)
          : undefined
    const handed = name === undefined ? undefined : this.way.language.isOf?.(of, name)
    if (handed !== undefined) return handed
    if (value.is === 'type') {
      return this.lineage(of.type).some((one) => one.code === value.code)
    }
    // `if (found instanceof Response) return found`: a response ends the request as soon as it is made.
    if (value.is === 'outside' && /^(?:next\/server\.Next)?Response$/.test(value.path)) return false
    const isOther = value.is === 'outside' && /\w(?:Error|Exception)$/.test(value.path)
    return isOther && !of.reads && !of.members.has('name') ? false : undefined
  }
}
