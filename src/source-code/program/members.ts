import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type Expression, type Field, type FunctionCode, named, type Statement, type TypeCode } from '../code'
import { withAlso } from './given-arguments'
import { addsRoutes } from './instances'
import type { Meaning } from './meanings'
import { methodsNamed } from './methods'
import { onceIn } from './names'
import type { Native, Property, Tracing } from './natives'
import { components, maybeLacking } from './shape'
import {
  eitherOf,
  type Input,
  isKnown,
  isNothing,
  isUndefined,
  type Located,
  lacking,
  list,
  type Module,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  Scope,
  shaped,
  type Typed,
  unknown,
  unset,
  type Value,
} from './values'

const anyMember = '*'
const deepestBase = 10
/** More functions than this in one field say little of any of them. */
const mostKept = 5

/** Finds the members of values, as `value.name` does. */
/** The sides of a choice, without the one that there is nothing. */
const sidesOf = (schema: JsonObject): JsonObject[] =>
  listOf(schema.anyOf)
    .map(recordOf)
    .filter(({ type }) => type !== 'null')

export class Members {
  readonly #put = new WeakMap<Value, Map<string, Value>>()
  /** Fields whose values are being worked out. */
  readonly #computed = new Set<Field>()
  /** The functions that the program has set as values of fields. */
  readonly #functions = new Map<Field, Map<FunctionCode, Value>>()
  /** Instances of packages' types in fields of which only the type is known. */
  readonly #outside = new WeakMap<Value, Map<Field, Value>>()
  readonly #unsure = new WeakMap<Map<string, Value>, Set<string>>()

  constructor(
    private readonly tracer: Tracing,
    private readonly calls: ReadonlyMap<string, Native>,
    private readonly properties: ReadonlyMap<string, Property>,
  ) {
    this.#forAll = new Map(
      [...properties].flatMap(([name, one]) => (name.endsWith('.*') ? [[name.slice(0, -2), one]] : [])),
    )
  }

  /** What holds for any member of a type of a package, by its name. */
  readonly #forAll: ReadonlyMap<string, Property>

  /** A member of a value, as `value.name` means it. */
  of(value: Value, name: string, module: Module, isCalled = false): Value {
    const found =
      value.is === 'input'
        ? this.#ofInput(value.input, name, module, isCalled)
        : (this.#put.get(value)?.get(name) ?? this.#find(value, name, module, isCalled))
    // `guard.unless = unless`: a package's function that is called as a method gets its object as `this`.
    if (isCalled && value.is === 'function' && found.is === 'outside' && !found.self)
      return { ...found, self: value }
    // `order.id()` reads a field of a record.
    const isAccessor = isCalled && module.language === 'java' && /^(?:instance|object)$/.test(value.is)
    if (isAccessor && /^(?:instance|shaped|text|constant|list)$/.test(found.is))
      return { is: 'function', code: reader(name, name, 1), scope: module.scope, self: value }
    if (found.is !== 'function') return found
    const held = isCalled ? undefined : this.#heldBeside(value, name, module)
    if (held) return held
    if (found.code.computed) {
      const owner = value.is === 'object' ? { self: value } : {}
      return this.tracer.call({ ...owner, ...found }, [], module)
    }
    const isOwn = isCalled && value.is === 'object' && found.code.hasThis && !found.self
    return isOwn ? { ...found, self: value } : found
  }

  /** In PHP and Rust, `album.artist` is something else than `album.artist()`. */
  #heldBeside(value: Value, name: string, { language }: Module): Value | undefined {
    const typed = value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined
    const isApart = language === 'php' || language === 'rust'
    const meaning = isApart && typed ? this.tracer.meanings.of(typed) : undefined
    if (meaning?.is !== 'defined') return undefined
    const type = meaning.code.fields.find((one) => one.name === name)?.type
    if (type) return this.tracer.instance({ ...meaning, type })
    return this.#knownAbove(meaning, (path) => this.properties.get(`${path}.*`)?.(value, this.tracer, name))
  }

  /** What is known of the first package's type that this one builds on. */
  #knownAbove<Found>(
    meaning: Meaning & { is: 'defined' },
    find: (path: string) => Found | undefined,
    depth = 0,
  ): Found | undefined {
    for (const base of this.tracer.meanings.bases(meaning)) {
      const of = this.tracer.meanings.of(base)
      const isOwn = of.is === 'defined' && of.code !== meaning.code && depth < deepestBase
      const found = isOwn ? this.#knownAbove(of, find, depth + 1) : of.is === 'foreign' && find(of.name)
      if (found) return found
    }
    return undefined
  }

  /** What any method of a type does that the program does not define: `Order::whereOpen(true)`. */
  anyMethod(owner: Value): Native | undefined {
    const typed = owner.is === 'instance' ? owner.typed : owner.is === 'object' ? owner.type : undefined
    const meaning: Meaning | undefined =
      owner.is === 'type'
        ? { ...owner, is: 'defined', bound: new Map() }
        : typed && this.tracer.meanings.of(typed)
    return meaning?.is === 'defined'
      ? this.#knownAbove(meaning, (path) => this.calls.get(`${path}.*`))
      : undefined
  }

  /** The prototype of a function or a class: `Users.prototype.list = …`. */
  #prototype(maker: Located<'function' | 'type'>): Value {
    const made = object([])
    this.put(maker, 'prototype', made)
    return made
  }

  /** Object literals of the current answer. Objects that a script keeps for longer may have got more members since. */
  readonly written = new WeakSet<object>()
  /** How many members an object literal of a program's start had: one with as many got none since. */
  readonly counts = new WeakMap<object, number>()

  /** Sets a member of a function, a list or an object of a package: `app.users = …`. */
  put(owner: Value, name: string, value: Value | undefined): void {
    const members = this.#put.get(owner) ?? new Map<string, Value>()
    this.#put.set(owner, members)
    if (value) members.set(name, value)
    else members.delete(name)
  }

  /** `const route: Route = { path: '/cars' }`: what its type lets it leave out, and nothing has put there since. */
  #leftOut({ members, type, open, like }: Located<'object'>, name: string): Value | undefined {
    const isWritten = this.counts.get(members) === members.size
    const meaning = isWritten && type && !open && !like ? this.tracer.meanings.of(type) : undefined
    const field = meaning?.is === 'defined' ? meaning.code.fields.find((one) => one.name === name) : undefined
    return field?.optional ? lacking : undefined
  }

  #isAsWritten({ members }: Located<'object'>): boolean {
    if (this.written.has(members)) return true
    return this.tracer.contract.isAnswering && this.counts.get(members) === members.size
  }

  /** Whether a member was set on a value of which only the type is known. */
  isChanged(one: Value): boolean {
    return this.#put.has(one)
  }

  /** `Kind{OnEvent: readEvent}`: code that later reads a value of this type from a table calls one of these. */
  keep({ fields }: TypeCode, { members }: Located<'object'>): void {
    for (const field of fields) {
      const value = oneOf(members.get(field.name))
      if (value.is !== 'function') continue
      const known = this.#functions.get(field) ?? new Map<FunctionCode, Value>()
      this.#functions.set(field, known.set(value.code, value))
    }
  }

  /** This member of an object may have been changed, or not; without a name, any of them. */
  doubt(value: Value, name = anyMember): void {
    if (value.is !== 'object') return
    const names = this.#unsure.get(value.members) ?? new Set()
    this.#unsure.set(value.members, names.add(name))
  }

  /** Another one that holds the same by now. */
  copyOf(value: Located<'object'>): Located<'object'> {
    const members = new Map(value.members)
    const unsure = this.#unsure.get(value.members)
    if (unsure) this.#unsure.set(members, new Set(unsure))
    return { ...value, members }
  }

  isUnsure({ members }: Located<'object'>, name: string): boolean {
    const names = this.#unsure.get(members)
    return names !== undefined && (names.has(anyMember) || names.has(name))
  }

  /** What texts and lists can do is no member of what was sent, though data may have members of such names. */
  #ofInput(input: Input, name: string, module: Module, isCalled: boolean): Value {
    const written = input.written.get(name)
    if (written && !isCalled) return written
    // `request.params.shopId` at `/cars/:id`: one handler may answer several addresses.
    const { path, variables } = this.tracer.contract
    const isAdded =
      input === path && module.language === 'javascript' && /^[a-z_]\w*$/i.test(name) && !isCalled
    if (isAdded && variables.length > 0 && !variables.some((one) => isVariable(one, name))) return unset
    const self: Value = { is: 'input', input }
    // `request.headers.environ['HTTP_AUTHORIZATION']`
    const { header, environment } = this.tracer.contract
    if (input === header && name === 'environ' && module.language === 'python')
      return { is: 'input', input: environment }
    const typed = input.typed && this.own(this.tracer.instance(input.typed), name, module)
    if (typed && (isCalled ? typed.is === 'function' : isKnown(typed))) {
      // `if (!request.query.room) …`: whatever its type says, the code may ask for a parameter.
      const isParameter = module.language === 'javascript' && input.usual && typed.is === 'instance'
      if (!isParameter) return typed
      const one = input.get(name)
      one.typed ??= typed.typed
      return { is: 'input', input: one }
    }
    const isMethod = isCalled || (module.language !== 'javascript' && this.calls.has(`input.${name}`))
    if (isMethod) return outside(`input.${name}`, { self })
    if (name === 'length') {
      // A body that is counted is a list; parts may be texts, too.
      if (!input.isPart && !input.usual) input.resembles(list([]))
      return shaped({ type: 'integer' })
    }
    const found: Value = { is: 'input', input: input.get(name) }
    // It has been checked as a whole.
    const whole = input.schema && this.#behind(input.schema)
    const said = recordOf(whole?.properties)[name]
    if (isRecord(said)) {
      found.input.schema ??= said
      if (module.language === 'javascript' && !listOf(whole?.required).includes(name)) maybeLacking.add(found)
    }
    return found
  }

  /** What a reference to a component means, also where there may be nothing. */
  #behind(schema: JsonObject): JsonObject {
    const [only, ...others] = sidesOf(schema)
    return components.in(this.tracer)?.resolved(only && others.length === 0 ? only : schema) ?? schema
  }

  /** What those sides of a choice have that have it at all. */
  #ofSides(schema: JsonObject, name: string, module: Module): Value | undefined {
    const sides = sidesOf(schema)
    const having = sides.filter((one) => isRecord(recordOf(this.#behind(one).properties)[name]))
    if (sides.length < 2 || having.length === 0) return undefined
    const found = { ...eitherOf(having.map((one) => this.of(shaped(one), name, module))) }
    if (having.length < sides.length) maybeLacking.add(found)
    return found
  }

  #find(value: Exclude<Value, { is: 'input' }>, name: string, module: Module, isCalled: boolean): Value {
    switch (value.is) {
      case 'either':
        // In PHP, nothing has members: the code has made sure that there is something.
        if (module.language === 'php' && value.of.some(isNothing)) {
          const there = value.of.filter((one) => !isNothing(one))
          return this.of(eitherOf(there), name, module, isCalled)
        }
        return eitherOf(value.of.map((one) => this.of(one, name, module, isCalled)))
      case 'module': {
        for (const one of value.modules) {
          const found = this.tracer.names.exported(one, name, 'value')
          if (found) return found
        }
        // `import('./users').then(…)`
        if (isCalled && name === 'then') return outside('any.then', { self: value })
        const [only] = value.modules
        const inner = only && this.tracer.names.moduleWithin(only, name)
        if (inner) return { is: 'module', modules: [inner] }
        return only && this.tracer.names.lacks(only, name) ? unset : unknown
      }
      case 'outside': {
        // Some types of packages have a rule for any property.
        const path = `${value.path}.${name}`
        const property = this.properties.get(path) ?? (isCalled ? undefined : this.#forAll.get(value.path))
        // `struct Page(String)`: `self.0` is what it was made with.
        const held = module.language === 'rust' && /^\d$/.test(name) ? value.args?.[Number(name)] : undefined
        if (held) return held
        const isCount = name === 'length' && module.language === 'javascript' && value.path.endsWith('()')
        return (
          property?.(value, this.tracer, name) ??
          this.tracer.names.reached(module, path) ??
          (isCount && !isCalled ? shaped({ type: 'integer' }) : undefined) ??
          (isCalled ? undefined : wordOfError(value.path, name, module)) ??
          this.#handedIn(value, name, module) ??
          outside(path, { self: value })
        )
      }
      case 'function':
        // A path of Rust begins with a module, though a function may have the same name.
        if (module.language === 'rust') return outside(`${value.code.name}.${name}`)
        if (module.language === 'javascript' && name === 'prototype') return this.#prototype(value)
        return (
          this.properties.get(`function.${name}`)?.(value, this.tracer, name) ??
          outside(`function.${name}`, { self: value })
        )
      case 'text':
      case 'list':
      case 'constant': {
        if (isUndefined(value)) return value
        const path = `${value.is}.${name}`
        // `path.length()` is a method in Java, `orders.count()` in Python.
        const isMethod = isCalled && /^(?:java|python|csharp)$/.test(module.language) && this.calls.has(path)
        const known = isMethod ? undefined : this.properties.get(path)?.(value, this.tracer, name)
        return known ?? outside(path, { self: value })
      }
      case 'shaped': {
        const side = isCalled ? undefined : this.#ofSides(value.schema, name, module)
        if (side) return side
        const behind = this.#behind(value.schema)
        const property = recordOf(behind.properties)[name]
        const isMethod = isCalled && this.calls.has(`shaped.${name}`)
        // What a library has found may be able to do more than its data says.
        const known = property ? undefined : this.properties.get('shaped.*')?.(value, this.tracer, name)
        if (known) return known
        if (!isCalled && !property && module.language === 'javascript' && isWhole(behind))
          return value.isTyped ? lacking : unset
        const usual = property || isCalled ? undefined : this.#ofAny(value, name)
        if (usual) return usual
        if (!isRecord(property) || isMethod) return outside(`shaped.${name}`, { self: value })
        const found = shaped(property)
        if (module.language === 'javascript' && !listOf(behind.required).includes(name))
          maybeLacking.add(found)
        return found
      }
      case 'unknown':
        if (name === 'length' && module.language === 'javascript' && !isCalled)
          return shaped({ type: 'integer' })
        return this.calls.has(`any.${name}`) ? outside(`any.${name}`, { self: value }) : unknown
      case 'object': {
        // A dictionary of Python keeps `'items'` apart from what it can do: `routers.items()`.
        if (isCalled && module.language === 'python' && !value.type && this.calls.has(`object.${name}`))
          return outside(`object.${name}`, { self: value })
        const own =
          (isCalled ? this.#methodBeside(value, name, module) : undefined) ??
          value.members.get(name) ??
          (isCalled ? undefined : this.#leftOut(value, name)) ??
          this.#promoted(value, name) ??
          this.#embedded(value, name, module) ??
          (value.type && this.own(value, name, module))
        if (own) return own
        // In PHP, a relation is a property and a method of one name.
        const isMethod = isCalled && module.language === 'php'
        for (const one of value.like ?? []) {
          const found = this.of(one, name, module, isMethod)
          if (isKnown(found) && !isUndefined(found)) return found
        }
        if (this.calls.has(`object.${name}`)) return outside(`object.${name}`, { self: value })
        // `found.map(car -> Map.of("id", car.id())).orElseThrow()`
        if (isCalled && module.language === 'java' && !value.type && this.calls.has(`any.${name}`))
          return outside(`any.${name}`, { self: value })
        // `answer.data`, where an object was written out without that; an empty one mostly stands for something else.
        const isClosed = value.members.size > 0 && !(value.open || value.like || value.each || value.type)
        if (isClosed && !isCalled && this.#isAsWritten(value)) return lacking
        const usual = isCalled ? undefined : this.#ofAny(value, name)
        const made = value.type?.type.is === 'named' ? value.type.type.name : ''
        return (
          value.each ??
          usual ??
          (isCalled ? undefined : wordOfError(made, name, module)) ??
          (value.type ? outside(name, { self: value }) : unknown)
        )
      }
      case 'type':
        if (module.language === 'javascript' && name === 'prototype') return this.#prototype(value)
        return (
          this.own(value, name, module) ??
          this.properties.get(`type.${name}`)?.(value, this.tracer, name) ??
          outside(name, { self: value })
        )
      case 'instance':
        return (
          (name === value.variant ? value.held : undefined) ??
          this.#ofChoice(value, name, module) ??
          (isCalled ? this.#methodBeside(value, name, module) : undefined) ??
          this.own(value, name, module) ??
          (isCalled ? undefined : this.#ofAny(value, name)) ??
          outside(name, { self: value })
        )
    }
  }

  /** What a language has a rule for, whatever is asked for it: `order.SoldAt.Year` */
  #ofAny = (value: Value, name: string): Value | undefined =>
    this.properties.get('any.*')?.(value, this.tracer, name)

  /** `given({ find, list }, { db }).find(id)`: what a package makes of functions can do the same as they. */
  #handedIn({ path, data, args }: Outside, name: string, module: Module): Value | undefined {
    if (module.language !== 'javascript' || data !== undefined || !path.endsWith('()')) return undefined
    if (this.calls.has(`${path}.${name}`)) return undefined
    const [first, ...others] = args ?? []
    const found = first?.is === 'object' ? oneOf(first.members.get(name)) : undefined
    return found?.is === 'function' ? withAlso(found, others) : undefined
  }

  /**
   * In Rust and PHP, `shelf.fill()` is a method, whatever a field of that name holds. In PHP, it may come from a class
   * above that of the field.
   */
  #methodBeside(
    value: Located<'object' | 'instance'>,
    name: string,
    { language }: Module,
  ): Value | undefined {
    if (language !== 'rust' && language !== 'php') return undefined
    const typed = value.is === 'object' ? value.type : value.typed
    const meaning = typed && this.tracer.meanings.of(typed)
    if (meaning?.is !== 'defined') return undefined
    const isHidden =
      (value.is === 'object' && value.members.has(name)) ||
      meaning.code.fields.some((one) => one.name === name)
    const method = isHidden ? this.method(meaning, name, language === 'php') : undefined
    return method && { ...method, self: value }
  }

  /** In PHP, `Page::About->value` is the text that stands for that choice. */
  #ofChoice({ typed, variant }: Value & { is: 'instance' }, name: string, module: Module): Value | undefined {
    if (module.language !== 'php' || !/^(?:value|name)$/.test(name)) return undefined
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is !== 'defined' || meaning.code.sort !== 'enum') return undefined
    const named = meaning.code.fields.filter((one) => !variant || one.name === variant)
    const values = named.map((one): Value | undefined =>
      name === 'name'
        ? { is: 'text', text: one.name }
        : one.value && this.tracer.evaluate(one.value, meaning.module.scope),
    )
    if (values.length < 2) return values[0]
    // Which of them it is, only the running program knows.
    const written = values.map((one) => (one?.is === 'constant' ? one.value : plainTextOf(one)))
    const type = typeof written[0] === 'number' ? 'integer' : 'string'
    return written.includes(undefined) ? shaped({ type }) : shaped({ type, enum: written })
  }

  /** Of interfaces without type parameters, as services are asked for again and again. */
  readonly #implementations = new WeakMap<TypeCode, Map<string, Value | undefined>>()

  /** In Go, the members of embedded structs are members of the struct. */
  #promoted(value: Located<'object'>, name: string): Value | undefined {
    for (const held of this.#takenOver(value)) {
      const found = held.members.get(name) ?? this.#promoted(held, name)
      if (found) return found
    }
    return undefined
  }

  /** `Route{Handler: &orders{}}` does with each request what stands there for the interface `Handler`. */
  #embedded({ members, type }: Located<'object'>, name: string, module: Module): Value | undefined {
    const meaning = type?.module.language === 'go' ? this.tracer.meanings.of(type) : undefined
    const hasBases = meaning?.is === 'defined' && meaning.code.bases.length > 0
    if (!hasBases || this.method(meaning, name, false)) return undefined
    for (const base of meaning.code.bases) {
      const held = base.is === 'named' ? members.get(base.name.split('.').at(-1)!) : undefined
      const of = held && this.tracer.meanings.of({ type: base, module: meaning.module })
      if (of?.is !== 'defined' || of.code.sort !== 'interface') continue
      const found = this.of(oneOf(held), name, module)
      if (found.is === 'function') return found
    }
    return undefined
  }

  #takenOver({ members, type }: Located<'object'>): Located<'object'>[] {
    const meaning = type?.module.language === 'go' ? this.tracer.meanings.of(type) : undefined
    return (meaning?.is === 'defined' ? meaning.code.bases : []).flatMap((base) => {
      const held = base.is === 'named' ? oneOf(members.get(base.name.split('.').at(-1)!)) : undefined
      return held?.is === 'object' ? held : []
    })
  }

  /** Whether an object was made without a value for this field of its type. */
  leavesOut(of: Located<'object'>, name: string): boolean {
    if (!of.type || of.open || of.members.has(name)) return false
    const meaning = this.tracer.meanings.of(of.type)
    const isOwn = meaning.is === 'defined' && meaning.code.fields.some((one) => one.name === name)
    return isOwn || this.#takenOver(of).some((held) => this.leavesOut(held, name))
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
    return found?.is === 'type' ? this.tracer.names.methodOf(found.module, `${own}.${name}`) : undefined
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
    const typed = this.tracer.isStarting ? this.tracer.names.keeper(code) : undefined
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
      const outer = this.tracer.names.methodOf(module, `${code.name}.${name}`)
      // `func (r *Route[In, Out]) Build()` is about the types that the route was made with.
      if (outer) return bound.size > 0 ? { ...outer, bound } : outer
      const elsewhere = this.tracer.names.implementing(module, code.name, name)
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

/** One that stands in an address twice has another name there; that of the rest of it, programs don't use. */
const isVariable = (one: string, name: string): boolean =>
  one === name || one.replace(/\d+$/, '') === name || /^(?:any|rest|path)\d*$/.test(one)

/** All that such a value has is known: a row of a store, or a text. */
const isWhole = (schema: JsonObject): boolean =>
  /^(?:string|number|integer|boolean)$/.test(String(schema.type)) ||
  (isRecord(schema.properties) && !schema.additionalProperties && !schema['x-discovery-incomplete'])

/** `error.message` is a text, whatever was thrown. */
const wordOfError = (path: string, name: string, { language }: Module): Value | undefined =>
  wordsOfErrors[language]?.test(name) && isOfError.test(path) ? shaped({ type: 'string' }) : undefined
const wordsOfErrors: Partial<Record<Module['language'], RegExp>> = {
  javascript: /^(?:message|stack)$/,
  csharp: /^(?:Message|StackTrace)$/,
}
const isOfError = /(?:^|\.|\b)(?:e|ex|err|error|exception|\w*(?:Err|Error|Exception))(?:\(\))?$/

const isText = (value: Value): value is Located<'instance'> =>
  value.is === 'instance' &&
  value.typed.type.is === 'named' &&
  /^(?:str|string)$/i.test(value.typed.type.name)

/** `getName()` and `isOpen()` of Java are often made by tools, and those of a record by the language. */
function getter({ fields, line }: TypeCode, name: string): FunctionCode | undefined {
  const own = name.replace(/^(?:get|is)(?=[A-Z])/, '')
  const field = fields.find((one) => one.name === own[0]?.toLowerCase() + own.slice(1) && !one.fixed)
  if (!field || own === name) return undefined
  return reader(name, field.name, line)
}

/** `setName(name)` gives its object back in some programs. */
function setter({ fields, line }: TypeCode, name: string): FunctionCode | undefined {
  const own = name.replace(/^set(?=[A-Z])/, '')
  const field = fields.find((one) => one.name === own[0]?.toLowerCase() + own.slice(1) && !one.fixed)
  if (!field || own === name) return undefined
  const [self, value]: Expression[] = [
    { is: 'name', name: 'this' },
    { is: 'name', name: 'value' },
  ]
  const body: Statement[] = [
    { is: 'set', to: { is: 'member', of: self!, name: field.name }, value: value! },
    { is: 'return', value: self! },
  ]
  return { name, parameters: [{ name: 'value', marks: [] }], body, marks: [], line, lastLine: line }
}

/** A method that gives a field. */
function reader(name: string, field: string, line: number): FunctionCode {
  const value: Expression = { is: 'member', of: { is: 'name', name: 'this' }, name: field }
  return { name, parameters: [], body: [{ is: 'return', value }], marks: [], line, lastLine: line }
}

/** In these, a name may mean a member of the object that it is used in. */
export const hasOwnNames = ({ language }: Module) => language === 'java' || language === 'csharp'
