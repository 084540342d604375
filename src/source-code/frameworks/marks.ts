import type { FunctionCode, Mark, TypeCode } from '../code'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import {
  allOf,
  type Located,
  type Module,
  oneOf,
  pathIn,
  plainTextOf,
  Scope,
  type Typed,
  unknown,
  type Value,
} from '../program/values'

// What decorators, annotations and attributes say, with their arguments as the program means them.

export type Marked = { marks: readonly Mark[] }

/** What stands above an interface means what it means there, and not where that is implemented. */
const homes = new WeakMap<Mark, Scope>()

/** Marks as they are meant in the file of the type that has them. */
export function meantIn(marks: readonly Mark[], { scope }: Marks): readonly Mark[] {
  for (const mark of marks) if (!homes.has(mark)) homes.set(mark, scope)
  return marks
}

/** The class of a thing, or that class itself. */
export function classOf(tracer: Tracing, value: Value | undefined): Located<'type'> | undefined {
  const { meanings } = tracer
  const one = oneOf(value)
  if (one.is === 'type') return one
  // A row of a store with what was loaded with it.
  if (one.is === 'object' && !one.type && one.like?.length === 1) return classOf(tracer, one.like[0])
  const typed = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  const meaning = typed && meanings.of(typed)
  return meaning?.is === 'defined'
    ? { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
    : undefined
}

export class Marks {
  readonly scope: Scope
  readonly #values = new Map<Mark, Value>()

  /** @param type the one whose constants they may name */
  constructor(
    private readonly tracer: Tracing,
    readonly module: Module,
    readonly type?: TypeCode,
  ) {
    const self: Value | undefined = type && { is: 'type', code: type, module, statics: new Map() }
    this.scope = self ? new Scope(module, module.scope, self) : module.scope
  }

  find({ marks }: Marked, ...names: string[]): Mark | undefined {
    return marks.find(({ name }) => names.includes(name))
  }

  all({ marks }: Marked, ...names: string[]): Mark[] {
    return marks.filter(({ name }) => names.includes(name))
  }

  /** Those of a script, with what its own ones are made of: `const Api = (path) => applyDecorators(Controller(path))`. */
  whole({ marks }: Marked): Mark[] {
    return marks.flatMap((mark) => [mark, ...this.#composed(mark)])
  }

  #composed(mark: Mark): Mark[] {
    const { tracer, module } = this
    const maker = /^\w+$/.test(mark.name) ? oneOf(tracer.names.find(module, mark.name, 'value')) : undefined
    if (maker?.is !== 'function') return []
    const { code, scope } = maker
    if (
      !/\b(?:applyDecorators|Controller|Get|Post|Put|Patch|Delete|All)\(/.test(
        tracer.program.excerpt(scope.module.path, code.line, code.lastLine),
      )
    )
      return []
    const args = mark.args.map(({ value }) => tracer.evaluate(value, this.scope))
    // What is done without an argument comes first, unless the maker has paths of its own.
    const meant = (value: Value) =>
      args.length > 0
        ? (allOf(value).at(-1) ?? value)
        : (allOf(value).find((one) => severalIn(one)) ?? oneOf(value))
    const opened = (value: Value): Value[] =>
      value.is === 'list' ? value.items.flatMap(opened) : [meant(value)]
    return opened(tracer.call(maker, args, module)).flatMap((one) => {
      if (one.is !== 'outside' || !one.path.endsWith('()')) return []
      const part = { name: one.path.slice(0, -2).split('.').at(-1)!, args: [], line: mark.line }
      // What was left out is nothing but its type.
      const [said] = one.args ?? []
      if (said && said.is !== 'instance')
        this.#values.set(part, (args.length === 0 && severalIn(one)) || oneOf(said))
      return [part]
    })
  }

  /** An argument by one of its names; the first name is that of one without any. */
  value(mark: Mark | undefined, ...names: string[]): Value | undefined {
    const known = mark && this.#values.get(mark)
    if (known) return known
    const named = mark?.args.find(({ name }) => name !== undefined && names.includes(name))
    const found = named ?? mark?.args.find(({ name }) => name === undefined)
    return mark && found && this.tracer.evaluate(found.value, homes.get(mark) ?? this.scope)
  }

  /** One that has to be named. */
  named(mark: Mark | undefined, name: string): Value | undefined {
    const found = mark?.args.find((one) => one.name === name)
    return mark && found && this.tracer.evaluate(found.value, homes.get(mark) ?? this.scope)
  }

  text(mark: Mark | undefined, ...names: string[]): string | undefined {
    return plainTextOf(this.value(mark, ...names))
  }

  /** Paths and their like may be one or several; without any there is the empty one. */
  paths(mark: Mark | undefined, ...names: string[]): string[] {
    const value = this.value(mark, ...names)
    // Symfony has one for each language: `['en' => '/about', 'nl' => '/over-ons']`.
    const all =
      value?.is === 'list' ? value.items : value?.is === 'object' ? [...value.members.values()] : allOf(value)
    return all.length > 0 ? all.map(pathIn) : ['']
  }
}

/** The paths of `Controller(['options', 'config'])`. */
const severalIn = (one: Value): Value | undefined =>
  one.is === 'outside'
    ? allOf(one.args?.[0]).find(
        (said) =>
          said.is === 'list' &&
          said.items.length > 1 &&
          said.items.every((path) => plainTextOf(path) !== undefined),
      )
    : undefined

/** What a method of a class calls its own. */
export const selfOf = ({ name }: TypeCode, module: Module, bound?: Typed['bound']): Value => ({
  is: 'instance',
  typed: { type: { is: 'named', name, of: [] }, module, bound },
})

/** A method of a class, ready to be followed. */
export const methodOf = (
  code: FunctionCode,
  type: TypeCode,
  module: Module,
  bound?: Typed['bound'],
): Located<'function'> => ({
  is: 'function',
  code,
  scope: module.scope,
  self: selfOf(type, module, bound),
  bound,
})

type Declared = readonly [code: FunctionCode, type: TypeCode, module: Module]

/** The methods of classes as they are written, once all files are loaded. */
const declaredIn = once((): WeakMap<TypeCode, readonly Declared[]> => new WeakMap())

function declared(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
): readonly Declared[] {
  const known = declaredIn(tracer).get(code)
  if (known) return known
  const names = new Set(code.methods.map(({ name }) => name))
  const inherited = code.bases.flatMap((type) => {
    const meaning = tracer.meanings.of({ type, module })
    return meaning.is === 'defined' && meaning.code !== code ? declared(tracer, meaning) : []
  })
  const own = code.methods.map((one) => [one, code, module] as const)
  const found = [...own, ...inherited.filter(([{ name }]) => !names.has(name))]
  if (!tracer.isStarting) declaredIn(tracer).set(code, found)
  return found
}

/** The methods of a class, and those of others in the project that it builds on, where names alone tell them apart. */
export const allMethods = (
  tracer: Tracing,
  type: Pick<Located<'type'>, 'code' | 'module'>,
): Located<'function'>[] => declared(tracer, type).map((one) => methodOf(...one))

/** The one of these that has this name. */
export function methodNamed(
  tracer: Tracing,
  type: Pick<Located<'type'>, 'code' | 'module'>,
  name: string,
): Located<'function'> | undefined {
  const found = declared(tracer, type).find(([code]) => code.name === name)
  return found && methodOf(...found)
}

/** What a field of a class holds, its own or one that it inherits. */
export function fieldOf(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  name: string,
): Value | undefined {
  const field = code.fields.find((one) => one.name === name)
  if (field) return field.type ? tracer.instance({ type: field.type, module }) : unknown
  for (const base of code.bases) {
    const of = tracer.meanings.of({ type: base, module })
    const found = of.is === 'defined' && of.code !== code ? fieldOf(tracer, of, name) : undefined
    if (found) return found
  }
  return undefined
}

/** A controller of a package has routes that can't be seen; those of the frameworks themselves have none. */
const ofPackage = /^(?!(?:Abstract|Api|OData|Basic|Abp|Abstract\w*)?(?:Error)?Controller$)\w+Controller$/

/** The files with controllers that build on one of a package, and where. */
export const inheritedOf = once((): Map<string, number> => new Map())

/** The methods of a class with those that it inherits; an interface may carry the marks. */
export function* methodsOfType(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  bound?: Typed['bound'],
): Generator<Located<'function'>> {
  const promised: FunctionCode[] = []
  const above: Located<'function'>[] = []
  for (const base of type.bases) {
    const of = tracer.meanings.of({ type: base, module, bound })
    if (of.is === 'foreign' && ofPackage.test(of.name)) inheritedOf(tracer).set(module.path, type.line)
    if (of.is !== 'defined' || of.code === type) continue
    const there = new Marks(tracer, of.module, of.code)
    for (const method of methodsOfType(tracer, of.code, of.module, of.bound)) {
      for (const { marks } of [method.code, ...method.code.parameters]) meantIn(marks, there)
      promised.push(method.code)
      // Default methods of an interface needn't be implemented.
      if (of.code.sort === 'class' || method.code.body.length > 0) above.push(method)
    }
  }
  const own = new Set(type.methods.map(signatureOf))
  for (const code of type.methods) {
    const said = sameMethod(promised, code)
    const isPlaced = code.marks.some(isPlace)
    const marks = [...code.marks, ...(said?.marks ?? []).filter((one) => !isPlaced || !isPlace(one))]
    const parameters = code.parameters.map((one, index) => {
      const inherited = said?.parameters[index]?.marks ?? []
      const more = inherited.filter(({ name }) => one.marks.every((own) => own.name !== name))
      return { ...one, marks: [...one.marks, ...more] }
    })
    yield methodOf(said ? { ...code, marks, parameters } : code, type, module, bound)
  }
  // What an inherited method calls may have been overridden.
  const self = selfOf(type, module, bound)
  for (const method of above) if (!own.has(signatureOf(method.code))) yield { ...method, self }
}

/** A method that says itself where it stands has no inherited address beside that. */
const isPlace = ({ name }: Mark) =>
  /^(?:\w+Mapping|\w+Exchange|Http(?:Get|Post|Put|Patch|Delete|Head|Options)|Route|AcceptVerbs)$/.test(name)

/** A method takes the place of an inherited one only if it takes as much. */
const signatureOf = ({ name, parameters }: FunctionCode) => `${name} ${parameters.length}`

/** The one of the same name that takes as much; of several, the one that takes the same. */
export function sameMethod(all: readonly FunctionCode[], method: FunctionCode): FunctionCode | undefined {
  const alike = all.filter((one) => signatureOf(one) === signatureOf(method))
  const typesOf = ({ parameters }: FunctionCode) => JSON.stringify(parameters.map(({ type }) => type))
  return (alike.length > 1 && alike.findLast((one) => typesOf(one) === typesOf(method))) || alike.at(-1)
}
