import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { reader } from './accessors'
import { withAlso } from './given-arguments'
import type { Meaning } from './meanings'
import type { Native, Property, Tracing } from './natives'
import { components, maybeLacking } from './shape'
import { TypeMembers } from './type-members'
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
  shaped,
  unknown,
  unset,
  type Value,
} from './values'

const anyMember = '*'
const deepestBase = 10

/** The sides of a choice, without the one that there is nothing. */
const sidesOf = (schema: JsonObject): JsonObject[] =>
  listOf(schema.anyOf)
    .map(recordOf)
    .filter(({ type }) => type !== 'null')

/** Finds the members of values, as `value.name` does. */
export class Members {
  readonly #put = new WeakMap<Value, Map<string, Value>>()
  readonly #unsure = new WeakMap<Map<string, Value>, Set<string>>()

  readonly types: TypeMembers

  constructor(
    private readonly tracer: Tracing,
    private readonly calls: ReadonlyMap<string, Native>,
    private readonly properties: ReadonlyMap<string, Property>,
  ) {
    this.types = new TypeMembers(tracer, calls, properties)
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
    const typed = input.typed && this.types.own(this.tracer.instance(input.typed), name, module)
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
      case 'outside':
        return this.#ofPackage(value, name, module, isCalled)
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
      case 'shaped':
        return this.#ofShape(value, name, module, isCalled)
      case 'unknown':
        if (name === 'length' && module.language === 'javascript' && !isCalled)
          return shaped({ type: 'integer' })
        return this.calls.has(`any.${name}`) ? outside(`any.${name}`, { self: value }) : unknown
      case 'object':
        return this.#ofObject(value, name, module, isCalled)
      case 'type':
        if (module.language === 'javascript' && name === 'prototype') return this.#prototype(value)
        return (
          this.types.own(value, name, module) ??
          this.properties.get(`type.${name}`)?.(value, this.tracer, name) ??
          outside(name, { self: value })
        )
      case 'instance':
        return (
          (name === value.variant ? value.held : undefined) ??
          this.#ofChoice(value, name, module) ??
          (isCalled ? this.#methodBeside(value, name, module) : undefined) ??
          this.types.own(value, name, module) ??
          (isCalled ? undefined : this.#ofAny(value, name)) ??
          outside(name, { self: value })
        )
    }
  }

  #ofPackage(value: Located<'outside'>, name: string, module: Module, isCalled: boolean): Value {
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

  #ofShape(value: Located<'shaped'>, name: string, module: Module, isCalled: boolean): Value {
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
    if (module.language === 'javascript' && !listOf(behind.required).includes(name)) maybeLacking.add(found)
    return found
  }

  #ofObject(value: Located<'object'>, name: string, module: Module, isCalled: boolean): Value {
    // A dictionary of Python keeps `'items'` apart from what it can do: `routers.items()`.
    if (isCalled && module.language === 'python' && !value.type && this.calls.has(`object.${name}`))
      return outside(`object.${name}`, { self: value })
    const own =
      (isCalled ? this.#methodBeside(value, name, module) : undefined) ??
      value.members.get(name) ??
      (isCalled ? undefined : this.#leftOut(value, name)) ??
      this.#promoted(value, name) ??
      this.#embedded(value, name, module) ??
      (value.type && this.types.own(value, name, module))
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
    const method = isHidden ? this.types.method(meaning, name, language === 'php') : undefined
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
    if (!hasBases || this.types.method(meaning, name, false)) return undefined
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

/** In these, a name may mean a member of the object that it is used in. */
export const hasOwnNames = ({ language }: Module) => language === 'java' || language === 'csharp'
