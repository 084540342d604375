import { onceIn } from '../../base/once-in'
import { recordOf } from '../../base/record'
import { type Expression, type Field, type FunctionCode, named, type TypeCode } from '../code'
import { getter, setter } from './accessors'
import { addsRoutes } from './instances'
import type { Meaning } from './meanings'
import { methodsNamed } from './methods'
import type { Native, Property, Tracing } from './natives'
import { components } from './shape'
import {
  eitherOf,
  isKnown,
  type Located,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  Scope,
  shaped,
  type Typed,
  unknown,
  type Value,
} from './values'

const deepestBase = 10
/** More functions than this in one field say little of any of them. */
const mostKept = 5

/** Finds what a type defines, or takes over: methods and fields. */
export class TypeMembers {
  /** Fields whose values are being worked out. */
  readonly #computed = new Set<Field>()
  /** The functions that the program has set as values of fields. */
  readonly #functions = new Map<Field, Map<FunctionCode, Value>>()
  /** Instances of packages' types in fields of which only the type is known. */
  readonly #outside = new WeakMap<Value, Map<Field, Value>>()
  /** Of interfaces without type parameters, as services are asked for again and again. */
  readonly #implementations = new WeakMap<TypeCode, Map<string, Value | undefined>>()

  constructor(
    private readonly tracer: Tracing,
    private readonly calls: ReadonlyMap<string, Native>,
    private readonly properties: ReadonlyMap<string, Property>,
  ) {}

  /** `Kind{OnEvent: readEvent}`: code that later reads a value of this type from a table calls one of these. */
  keep({ fields }: TypeCode, { members }: Located<'object'>): void {
    for (const field of fields) {
      const value = oneOf(members.get(field.name))
      if (value.is !== 'function') continue
      const known = this.#functions.get(field) ?? new Map<FunctionCode, Value>()
      this.#functions.set(field, known.set(value.code, value))
    }
  }

  /** In Python, an attribute of a class may be something else for each class that takes it over. */
  #asSeenBy(found: Value, owner: Value): Value {
    const get = found.is === 'outside' ? this.calls.get(`${found.path}.__get__`) : undefined
    if (!get || owner.is !== 'type') return found
    const call = {
      tracer: this.tracer,
      module: owner.module,
      line: owner.code.line,
      self: found,
      args: [owner],
    }
    return get({ ...call, named: new Map(), types: [] }) ?? found
  }

  /** A member that the type of a value defines, or one that it builds on. */
  own(value: Value, name: string, module: Module): Value | undefined {
    if (value.is === 'type') {
      const set = value.statics.get(name)
      if (set) return this.#asSeenBy(set, value)
    }
    if (value.is === 'object' && value.members.has(name)) return value.members.get(name)
    const typed = value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined
    const meaning: Meaning | undefined =
      value.is === 'type'
        ? { is: 'defined', code: value.code, module: value.module, bound: new Map() }
        : typed && this.tracer.meanings.of(typed)
    if (!meaning) return undefined
    const named = typed && this.#ofNewType(typed, meaning, name)
    if (named) return { ...named, self: value }
    if (meaning.is === 'form') {
      const fields = meaning.type.is === 'object' ? meaning.type.fields : []
      const field = fields.find((one) => one.name === name)
      const given = field && this.tracer.given(field.marks, meaning.typed.module, field.type)
      return given ?? (field?.type ? this.tracer.instance({ ...meaning.typed, type: field.type }) : undefined)
    }
    return meaning.is === 'defined' ? this.#defined(meaning, value, name, module) : undefined
  }

  /** A field that the class of an object defines, or one that this builds on. */
  field(self: Value, name: string): Value | undefined {
    const typed = self.is === 'instance' ? self.typed : self.is === 'object' ? self.type : undefined
    if (self.is === 'object' && self.members.has(name)) return self.members.get(name)
    return typed && this.#fieldOf(typed, self, name)
  }

  #fieldOf(typed: Typed, self: Value, name: string, depth = 0): Value | undefined {
    const of = this.tracer.meanings.of(typed)
    if (of.is !== 'defined' || depth > deepestBase) return undefined
    const field = of.code.fields.find((one) => one.name === name)
    if (field) return this.#field(field, self, of.module, of.bound)
    for (const base of this.tracer.meanings.bases(of)) {
      const found = this.#fieldOf(base, self, name, depth + 1)
      if (found) return found
    }
    return undefined
  }

  /** In Go, `type Users api.Part` has the fields of that one, and methods of its own. */
  #ofNewType({ type, module }: Typed, meaning: Meaning, name: string): Located<'function'> | undefined {
    if (module.language !== 'go' || type.is !== 'named') return undefined
    const own = type.name.split('.').at(-1)!
    if (meaning.is === 'foreign' || (meaning.is === 'defined' && meaning.code.name === own)) return undefined
    const found = this.tracer.meanings.find(module, type.name)
    return found?.is === 'type'
      ? this.tracer.names.methods.methodOf(found.module, `${own}.${name}`)
      : undefined
  }

  #defined(
    meaning: Meaning & { is: 'defined' },
    self: Value,
    name: string,
    module: Module,
    seen: readonly unknown[] = [],
  ): Value | undefined {
    const { code, module: home, bound } = meaning
    const method = this.method(meaning, name, false)
    if (method) {
      const isOpen = method.code.body.length === 0 && self.is !== 'type'
      const scope = self.is === 'type' && self.code === code && self.scope
      return (isOpen && this.#implemented(meaning, name)) || { ...method, ...(scope && { scope }), self }
    }
    const field = code.fields.find((one) => one.name === name && !one.isTold)
    // Scripts use the value of a choice, others the choice itself.
    const isChoice = code.sort === 'enum' && !/^(?:javascript|python)$/.test(home.language)
    if (field && isChoice && self.is === 'type') {
      return { is: 'instance', typed: { type: named(code.name), module: home }, variant: name }
    }
    if (field) {
      // In Python, the value of a class attribute is made once: all instances share it.
      const type = home.language === 'python' && field.fixed ? home.types.get(code.name) : undefined
      const found = this.#field(field, type?.code === code ? type : self, home, bound)
      return this.#asSeenBy(found, self)
    }
    const got = home.language === 'java' ? (getter(code, name) ?? setter(code, name)) : undefined
    if (got) return { is: 'function', code: got, scope: home.scope, self, bound }
    // In Go, an embedded struct is a member with the name of its type.
    const whole =
      home.language === 'go'
        ? code.bases.find((one) => one.is === 'named' && one.name.split('.').at(-1) === name)
        : undefined
    if (whole) return this.tracer.instance({ type: whole, module: home, bound })
    const inner = code.inner.find((one) => one.name === name)
    if (inner) return { is: 'type', code: inner, module: home, statics: new Map() }
    for (const base of this.tracer.meanings.bases(meaning)) {
      const of = this.tracer.meanings.of(base)
      if (of.is === 'defined' && !seen.includes(of.code)) {
        const found = this.#defined(of, self, name, module, [...seen, code])
        if (found) return found
      }
      // `class TokenGuard extends AuthGuard('jwt')` can do what that thing of a package can.
      const maker = of.is === 'form' && of.type.is === 'of-value' ? of.type.value : undefined
      const thing = maker && oneOf(this.tracer.evaluate(maker, base.module.scope))
      if (thing?.is === 'outside' && this.calls.has(`${thing.path}.${name}`))
        return outside(`${thing.path}.${name}`, { self, data: thing.data })
      const made = self.is === 'type' ? this.#madeBase(of, base) : undefined
      const inherited = made && this.tracer.member(made, name, module)
      if (isKnown(inherited)) return inherited
      // The methods of a package's type are known by that type's name.
      if (of.is !== 'foreign') continue
      const known = this.properties.get(`${of.name}.${name}`) ?? this.properties.get(`${of.name}.*`)
      const property = known?.(self, this.tracer, name)
      if (property) return property
      if (this.calls.has(`${of.name}.${name}`)) {
        return outside(`${of.name}.${name}`, { self, types: of.of })
      }
    }
    // What a comment says counts where the code leaves it open.
    const told = code.fields.find((one) => one.name === name && one.isTold)
    return told && this.#asSeenBy(this.#field(told, self, home, bound), self)
  }

  /** `class Api extends make('shop') {}`: what a function has made for this class alone, its class can do, too. */
  #madeBase(of: Meaning, { type, module }: Typed): Value | undefined {
    if (of.is === 'form') {
      return of.type.is === 'of-value' ? this.tracer.evaluate(of.type.value, module.scope) : undefined
    }
    if (module.language !== 'javascript' || type.is !== 'named') return undefined
    const value = oneOf(this.tracer.names.find(module, type.name, 'value'))
    return value.is === 'type' && value.scope ? value : undefined
  }

  /** What the only type that builds on this one does under that name; where that adds routes, what all of them do. */
  #implemented(meaning: Meaning & { is: 'defined' }, name: string): Value | undefined {
    const { code, module, bound } = meaning
    if (module.language === 'go') return this.#kept(code, name, module)
    if (bound.size > 0) return this.#searched(meaning, name)
    const known = this.#implementations.get(code) ?? new Map<string, Value | undefined>()
    this.#implementations.set(code, known)
    return onceIn(known, name, () => this.#searched(meaning, name))
  }

  #searched(meaning: Meaning & { is: 'defined' }, name: string): Value | undefined {
    const { code, module } = meaning
    const found = this.tracer.program.building(module.language, code.name).flatMap((other) =>
      [...other.types.values()].flatMap((type) => {
        if (type.code.sort !== 'class') return []
        const base = type.code.bases
          .map((one) => this.tracer.meanings.of({ type: one, module: other }))
          .find((one) => one.is === 'defined' && one.code === code)
        return base?.is === 'defined' ? [{ type, base }] : []
      }),
    )
    const isForAll = code.methods.some((one) => one.name === name && addsRoutes(one))
    if (found.length > 1 && !isForAll) return undefined
    const [first, ...others] = found.flatMap(
      ({ type, base }) => this.#methodOf(type, base, meaning, name) ?? [],
    )
    return first && others.length > 0 ? { is: 'either', of: [first, ...others] } : first
  }

  /** @param base what the type has above it, as it is written there; `asked`, as it is asked for */
  #methodOf(
    { code, module }: Located<'type'>,
    base: Meaning & { is: 'defined' },
    asked: Meaning & { is: 'defined' },
    name: string,
  ): Located<'function'> | undefined {
    // `Store<T> implements Reads<T>`: the same for both.
    const own = new Map(
      [...base.bound].flatMap(([parameter, { type }]) => {
        const stands = asked.bound.get(parameter)
        return stands && type.is === 'named' ? [[type.name, stands]] : []
      }),
    )
    const typed: Typed = { type: named(code.name), module, bound: own }
    const of = this.tracer.meanings.of(typed)
    const method = of.is === 'defined' ? this.method(of, name) : undefined
    return method && { ...method, self: { is: 'instance', typed } }
  }

  /** In Go, an interface stands for its only implementation. */
  #kept(code: TypeCode, name: string, module: Module): Value | undefined {
    const typed = this.tracer.isStarting ? this.tracer.names.methods.keeper(code) : undefined
    return typed && this.own({ is: 'instance', typed }, name, module)
  }

  #field(field: Field, self: Value, module: Module, bound: ReadonlyMap<string, Typed>): Value {
    // `Name => Parent.Name` asks for itself, if all that is known of a parent is its type.
    if (this.#computed.has(field)) return unknown
    const around = (self.is === 'type' && self.scope) || module.scope
    const evaluate = (value: Expression) => {
      this.#computed.add(field)
      const scope = new Scope(module, around, self)
      // `CHOICES = ((ON, 'On'), (OFF, 'Off'))` means what stands above it in the class.
      if (self.is === 'type' && module.language === 'python')
        for (const above of self.code.fields.slice(0, self.code.fields.indexOf(field)))
          if (above.value && /^(?:text|constant)$/.test(above.value.is))
            scope.names.set(above.name, this.tracer.evaluate(above.value, scope))
      try {
        return this.tracer.evaluate(value, scope)
      } finally {
        this.#computed.delete(field)
      }
    }
    if (field.fixed && field.value && self.is !== 'type') return evaluate(field.value)
    const isUsual = field.computed || module.language === 'javascript'
    if (isUsual && field.value && self.is === 'instance') {
      const value = evaluate(field.value)
      if (value.is === 'text' || value.is === 'function') return value
    }
    if (self.is === 'type' && field.value) {
      const known = self.statics.get(field.name)
      if (known) return known
      // One that is computed from itself has no value yet.
      self.statics.set(field.name, unknown)
      const value = evaluate(field.value)
      self.statics.set(field.name, value)
      return value
    }
    const given = this.tracer.given(field.marks, module, field.type) ?? this.#usual(field, self, module)
    if (given) return given
    const column = this.#column(field, self, module)
    if (column) return column
    if (field.type) {
      const typed = this.tracer.instance({ type: field.type, module, bound })
      if (typed.is === 'outside') {
        // `private final RequestMatcher open = new OrRequestMatcher(…)` says more than its type.
        const isMade = field.value?.is === 'call' && field.value.makes && field.value.args.length > 0
        const made = isMade && module.language === 'java' ? evaluate(field.value!) : typed
        return this.#same(self, field, made.is === 'outside' ? made : typed)
      }
      if (isKnown(typed)) return isText(typed) ? { ...typed, field: field.name } : typed
    }
    const kept = this.#functions.get(field)
    if (kept && kept.size <= mostKept) return eitherOf([...kept.values()])
    return field.value ? evaluate(field.value) : unknown
  }

  /** `@Column({ type: 'bigint', nullable: true }) size: number` says more than the type of the field. */
  #column({ marks, type, name }: Field, self: Value, { language }: Module): Value | undefined {
    const isPlain = type?.is === 'named' && /^(?:string|number|boolean|Date)$/.test(type.name)
    const isColumn = isPlain && language === 'javascript' && marks.some((one) => one.name.endsWith('Column'))
    if (!isColumn || self.is !== 'instance' || this.tracer.contract.isAnonymous) return undefined
    const all = components.in(this.tracer)
    const whole = all?.resolved(all.ofType(self.typed))
    const { description: _, ...schema } = recordOf(recordOf(whole?.properties)[name])
    return schema.type === undefined ? undefined : shaped(schema)
  }

  /** Reading a member twice gives the same object of a package: so a router gets all of its routes. */
  #same(owner: Value, field: Field, found: Value): Value {
    const known = this.#outside.get(owner) ?? new Map<Field, Value>()
    this.#outside.set(owner, known)
    const one = known.get(field) ?? found
    known.set(field, one)
    return one
  }

  /** `impl Default for Settings` in Rust has the values of settings that are left unset. */
  #usual(field: Field, self: Value, module: Module): Value | undefined {
    if (module.language !== 'rust' || self.is !== 'instance') return undefined
    const meaning = this.tracer.meanings.of(self.typed)
    const maker = meaning.is === 'defined' ? this.method(meaning, 'default') : undefined
    if (!maker) return undefined
    this.#computed.add(field)
    try {
      const made = oneOf(this.tracer.call(maker, [], module))
      const value = made.is === 'object' ? made.members.get(field.name) : undefined
      return plainTextOf(value)?.startsWith('/') ? value : undefined
    } finally {
      this.#computed.delete(field)
    }
  }

  method(
    meaning: Meaning & { is: 'defined' },
    name: string | RegExp,
    inherited = true,
  ): Located<'function'> | undefined {
    const { code, module, bound } = meaning
    const own =
      typeof name === 'string' ? methodsNamed(code, name)[0] : code.methods.find((one) => name.test(one.name))
    if (own) return { is: 'function', code: own, scope: module.scope, bound }
    if (typeof name === 'string' && (module.language === 'go' || module.language === 'rust')) {
      const outer = this.tracer.names.methods.methodOf(module, `${code.name}.${name}`)
      // `func (r *Route[In, Out]) Build()` is about the types that the route was made with.
      if (outer) return bound.size > 0 ? { ...outer, bound } : outer
      const elsewhere = this.tracer.names.methods.implementing(module, code.name, name)
      if (elsewhere) return elsewhere
    }
    if (!inherited) return undefined
    for (const base of this.tracer.meanings.bases(meaning)) {
      const of = this.tracer.meanings.of(base)
      const found = of.is === 'defined' && of.code !== code ? this.method(of, name) : undefined
      if (found) return found
    }
    return undefined
  }
}

const isText = (value: Value): value is Located<'instance'> =>
  value.is === 'instance' &&
  value.typed.type.is === 'named' &&
  /^(?:str|string)$/i.test(value.typed.type.name)
