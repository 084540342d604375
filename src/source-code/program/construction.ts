import type { FunctionCode, TypeCode } from '../code'
import type { BaseCalls } from './base-calls'
import type { Following } from './following'
import type { Meaning } from './meanings'
import type { Members } from './members'
import type { Call } from './natives'
import { storedIn } from './stored'
import type { Followed } from './unknown-calls'
import { isKnown, type Located, type Module, object, Scope, type Typed, type Value } from './values'

/** Classes deeper than this say nothing new. */
const deepest = 30

/** Makes objects of the program's own types. */
export class Construction {
  /** Types whose fields are being filled. */
  readonly #filled = new Set<TypeCode>()

  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
    private readonly calls: Followed,
    private readonly bases: BaseCalls,
  ) {}

  asReturned(given: Value, { returns }: FunctionCode, module: Module): Value | undefined {
    const type =
      module.language === 'go' && returns?.is === 'named'
        ? this.tracer.meanings.find(module, returns.name)
        : undefined
    return type?.is === 'type' ? this.converted(type, { args: [given] }) : undefined
  }

  /** `Handler(list)` is the function `list`, which can do now what functions of that type can. */
  converted({ code, module }: Located<'type'>, { args }: Pick<Call, 'args'>): Value | undefined {
    const [value] = args
    // `Routes(all)`, `healthz(router)`: a value of Go stays what it is.
    const isOther = module.language === 'go' && code.sort === 'alias' && value && value.is !== 'function'
    if (isOther && isKnown(value)) return value
    // `type Guard gin.HandlerFunc`: in Go, a function can only become another type of functions.
    const isOfFunctions = code.type?.is === 'function' || module.language === 'go'
    if (code.sort !== 'alias' || !isOfFunctions || value?.is !== 'function') return undefined
    const converted = { ...value }
    for (const method of this.tracer.names.methods.methodsOf(module, code.name))
      this.members.put(converted, method.code.name, { ...method, self: value })
    return converted
  }

  /** Sets the initial values of the fields, first of inherited ones. */
  #fill(made: Located<'object'>, { code, module }: Located<'type'>, meaning: Meaning, depth = 0): void {
    const bases = meaning.is === 'defined' && depth < deepest ? this.tracer.meanings.bases(meaning) : []
    for (const base of bases) {
      const of = this.tracer.meanings.of(base)
      if (of.is !== 'defined' || of.code === code || of.code.sort !== 'class') continue
      this.#fill(made, { is: 'type', code: of.code, module: of.module, statics: new Map() }, of, depth + 1)
    }
    // `class List { items = new List<Item>() }` makes one of a package, and never itself without end.
    if (this.#filled.has(code)) return
    this.#filled.add(code)
    const scope = new Scope(module, module.scope, made)
    try {
      for (const field of code.fields) {
        if (field.value && !field.fixed)
          made.members.set(field.name, this.tracer.evaluate(field.value, scope))
      }
    } finally {
      this.#filled.delete(code)
    }
  }

  #madeAbove(code: TypeCode, module: Module, call: Call, depth = 0): Value | undefined {
    for (const type of code.bases) {
      const base = this.tracer.meanings.of({ type, module })
      const isOwn = base.is === 'defined' && base.code !== code && depth < deepest
      const made = isOwn
        ? this.#madeAbove(base.code, base.module, call, depth + 1)
        : base.is === 'foreign' && this.tracer.native(`${base.name}.new`, call)
      if (made) return made
    }
    return undefined
  }

  construct(to: Located<'type'>, call: Call): Value {
    const converted = this.converted(to, call)
    if (converted) return converted
    // Some packages make something of their own of the types that build on theirs.
    const special = this.#madeAbove(to.code, to.module, { ...call, self: to })
    if (special) return special
    // `new Page<Car>()`
    const held = to.module.language === 'csharp' && call.types.length === to.code.parameters.length
    const bound = new Map(held ? to.code.parameters.map((name, at) => [name, call.types[at]!]) : [])
    const typed: Typed = {
      type: this.tracer.program.selfOf(to.code),
      module: to.module,
      ...(bound.size > 0 && { bound }),
    }
    const isScript = to.module.language === 'javascript'
    const like = isScript ? [this.members.of(to, 'prototype', to.module)] : []
    const { doubts } = this.tracer
    const made: Located<'object'> = { ...object([]), type: typed, doubts, ...(isScript && { like }) }
    if (call.whole) call.whole.typed ??= typed
    const meaning = this.tracer.meanings.of(typed)
    this.#fill(made, to, meaning)
    // `cls.path = path`: in Python, what a decorator sets on a class is a member of each instance.
    if (to.module.language === 'python') for (const [name, value] of to.statics) made.members.set(name, value)
    const maker =
      meaning.is === 'defined' ? this.members.types.method(meaning, /^(?:constructor|__init__)$/) : undefined
    if (maker) this.calls.follow({ ...maker, self: made }, call)
    else {
      for (const [name, value] of call.named) made.members.set(name, value)
      if (to.module.language === 'python')
        for (const [name, value] of call.named) storedIn(this.tracer, typed, name, value)
      // In Python, a field without a type annotation belongs to the class: the constructor does not take it.
      const own = to.code.fields.filter(({ fixed }) => !fixed || to.module.language !== 'python')
      own.forEach((field, index) => {
        const value = call.named.get(field.name) ?? call.args[index]
        if (value) made.members.set(field.name, value)
      })
    }
    // `class Users(APIRouter)` is made like one, whether it says so or not.
    const isMade = to.module.language !== 'python' || made.members.has('super')
    if (!isMade && meaning.is === 'defined') this.bases.builtOn(meaning, made, call)
    return made
  }
}
