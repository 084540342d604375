import type { FunctionCode, Type } from '../../code'
import { classOf } from '../../frameworks/marks'
import type { Located, Scope, Value } from '../../program/values'
import { isEmpty, missing, Names, type Of, plain, type Thing, textIn, unknown } from './things'
import type { Way } from './way'

/** Caches what the members of each value are. */
const meanings = new WeakMap<Value, Map<string, Value>>()

const deepestBase = 40
const mostItems = 20

/** Members of a failed lookup that may still be set: they say why it failed. */
const tellsOfError = /^(?:err(?:or)?s?|invalid|fail\w*|expired|reason|message|is(?:Anonymous|Guest))$/

const catchesAll = /^(?:Throwable|(?:Base)?Exception|Error|RuntimeException)$/
const shortName = (path: string) => path.split(/[.\\]/).at(-1)!

/** `Abilities::EDIT` */
export const isConstant = /^[A-Z][A-Z\d_]+$/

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
        const shared = of.type?.code.fields.find((field) => field.name === name && field.fixed)
        if (shared?.value) return this.way.evaluate(shared.value, new Names(of.type!.module.scope))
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
        return this.#put.get(of.value)?.get(name) ?? this.#ofStarted(of.value, name)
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
    else if (of.is === 'started') this.keep(of.value, name, value)
  }

  /** Changes something that was there when the program had started. */
  keep(owner: Value | Scope, name: string, value: Thing): void {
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

  /** The class that this one builds on, if the program defines it. */
  above({ code, module }: Located<'type'>): Located<'type'> | undefined {
    for (const type of code.bases) {
      const meaning = this.way.tracer.meanings.of({ type, module })
      if (meaning.is === 'defined' && meaning.code !== code)
        return { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
    }
    return undefined
  }

  /** What a method means by a name that its class declares: `find(token)` for `this.find(token)`. */
  declared(self: Thing | undefined, name: string): Thing | undefined {
    for (
      let one = self && this.typeOf(self), depth = 0;
      one && depth < deepestBase;
      one = this.above(one), depth++
    ) {
      const method = one.code.methods.find((method) => method.name === name)
      const names = new Names(one.scope ?? one.module.scope)
      if (method?.fixed) return { is: 'function', code: method, names, self: { is: 'started', value: one } }
      if (method || one.code.fields.some((field) => field.name === name)) return this.way.member(self!, name)
    }
    return undefined
  }

  methodOf(type: Located<'type'> | undefined, name: string): Of<'function'> | undefined {
    for (let one = type, depth = 0; one && depth < deepestBase; one = this.above(one), depth++) {
      const code = one.code.methods.find((method) => method.name === name && !method.fixed)
      if (code) return { is: 'function', code, names: new Names(one.scope ?? one.module.scope) }
    }
    return undefined
  }

  /** The class that defines one of these methods, if an object is of it. */
  definer(self: Thing | undefined, codes: readonly FunctionCode[]): Located<'type'> | undefined {
    for (const code of codes.toReversed())
      for (let one = this.typeOf(self); one; one = this.above(one))
        if (one.code.methods.includes(code)) return one
    return undefined
  }

  /** Whether `catch (NotFound error)` is for this error; any may be if its type is unknown. */
  isCaught(error: Thing, types: readonly Type[] | undefined): boolean {
    const own = error.is === 'object' ? error.members.get('name') : undefined
    const thrown = this.typeOf(error)?.code.name ?? textIn(own)
    if (!types || types.length === 0 || !thrown) return true
    const names = types.map((one) => (one.is === 'named' ? shortName(one.name) : ''))
    for (let one = this.typeOf(error); one; one = this.above(one))
      if (names.includes(one.code.name)) return true
    return names.includes(shortName(thrown)) || names.some((name) => catchesAll.test(name))
  }

  /** `error instanceof NotFound`, for an error created on this execution path */
  isOf(of: Thing | undefined, type: Thing | undefined): boolean | undefined {
    if (of?.is !== 'object' || type?.is !== 'started') return undefined
    const { value } = type
    const [named] = value.is === 'outside' ? (value.types ?? []) : []
    const handed =
      named?.type.is === 'named' ? this.way.language.isOf?.(of, shortName(named.type.name)) : undefined
    if (handed !== undefined) return handed
    if (value.is === 'type') {
      for (let one = of.type; one; one = this.above(one)) if (one.code === value.code) return true
      return false
    }
    const isOther = value.is === 'outside' && /\w(?:Error|Exception)$/.test(value.path)
    return isOther && !of.reads && !of.members.has('name') ? false : undefined
  }
}
