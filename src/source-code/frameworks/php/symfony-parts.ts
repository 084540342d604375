import type { Field, FunctionCode, Mark, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { itemsOf, type Located, type Module, plainTextOf, type Typed, unknown } from '../../program/values'
import { namedArgument } from '../../types/basics'
import { Marks, meantIn, methodOf } from '../marks'
import { markedInFiles } from './symfony-mappings'

// What serializers see of a class: its properties, and methods that stand for one.

export type Entity = Pick<Located<'type'>, 'code' | 'module'>

export interface Part {
  name: string
  /** Of the property and its methods, also of those in classes that it builds on. */
  marks: readonly Mark[]
  /** What its getter gives, and what it holds. */
  types: readonly Typed[]
  getter: Located<'function'> | undefined
  /** What its setter takes, or a property that anybody sets. */
  takes: Typed | undefined
  isField: boolean
  isPublic: boolean
  isRead: boolean
  isWritten: boolean
  /** A request has to bring it. */
  isNeeded: boolean
  /** `#[ExclusionPolicy('all')]` above its class leaves only what says `#[Expose]`. */
  isExcluded: boolean
}

const accessor = /^(get|is|has|can|set)([A-Z]\w*)$/
const isOpen = ({ hidden, fixed }: FunctionCode | Field) => !hidden && !fixed

/** The methods that read or write each property, by its name. */
function accessorsOf({ methods }: TypeCode): Map<string, FunctionCode[]> {
  const found = new Map<string, FunctionCode[]>()
  for (const method of methods) {
    const [, kind, rest] = accessor.exec(method.name) ?? []
    const isAsking = kind !== 'set' && method.parameters.some(({ value, optional }) => !value && !optional)
    if (!rest || isAsking || !isOpen(method)) continue
    const name = rest[0]!.toLowerCase() + rest.slice(1)
    found.set(name, [...(found.get(name) ?? []), method])
  }
  return found
}

function ownParts(tracer: Tracing, { code, module }: Entity): Part[] {
  const accessors = accessorsOf(code)
  const maker = code.methods.find(({ name }) => name === 'constructor')?.parameters ?? []
  const home = new Marks(tracer, module, code)
  const marked = markedInFiles(tracer, `${module.code.space}\\${code.name}`)
  const policy = code.marks.find(({ name }) => name === 'ExclusionPolicy')
  const part = (name: string, field: Field | undefined): Part => {
    // `private bool $isPaid` is read by `isPaid()`, and is written under both names.
    const alike = code.methods.filter((one) => field && one.name === name && isOpen(one))
    const own = [...(accessors.get(name) ?? []), ...alike]
    const isSetter = (one: FunctionCode) => one.name.startsWith('set')
    const getter = own.find((one) => one.name.startsWith('get')) ?? own.find((one) => !isSetter(one))
    const made = maker.find((one) => one.name === name)
    const isPublic = field !== undefined && isOpen(field)
    const [taken] = own.find(isSetter)?.parameters ?? []
    const isNone = taken?.value?.is === 'constant' && taken.value.value === null
    const takes = taken ? !isNone && taken.type : isPublic && field.type
    return {
      name,
      takes: takes ? { type: takes, module } : undefined,
      marks: [field?.marks ?? [], ...own.map(({ marks }) => marks)]
        .flatMap((all) => meantIn(all, home))
        .concat(marked.get(name) ?? []),
      types: [getter?.returns, field?.type, made?.type].flatMap((type) => (type ? { type, module } : [])),
      getter: getter && methodOf(getter, code, module),
      isField: field !== undefined,
      isPublic,
      isRead: getter !== undefined || isPublic,
      isWritten: own.some(isSetter) || made !== undefined || isPublic,
      isNeeded: made !== undefined && !made.value && !made.optional,
      isExcluded: /all/i.test(JSON.stringify(policy?.args ?? '')),
    }
  }
  const fields = code.fields.filter(({ fixed }) => !fixed)
  const others = [...new Set([...accessors.keys(), ...marked.keys()])].filter((name) =>
    fields.every((one) => one.name !== name),
  )
  return [...fields.map((one) => part(one.name, one)), ...others.map((name) => part(name, undefined))]
}

const joined = (own: Part, above: Part): Part => ({
  name: own.name,
  marks: [...own.marks, ...above.marks],
  types: [...own.types, ...above.types],
  takes: own.takes ?? above.takes,
  getter: own.getter ?? above.getter,
  isField: own.isField || above.isField,
  isPublic: own.isPublic || above.isPublic,
  isRead: own.isRead || above.isRead,
  isWritten: own.isWritten || above.isWritten,
  isNeeded: own.isNeeded || above.isNeeded,
  isExcluded: own.isExcluded || above.isExcluded,
})

/** What only files of settings say of a class that isn't here. */
function partsOutside(tracer: Tracing, module: Module, { name }: Type & { is: 'named' }): Part[] {
  const taken = module.code.imports.find(({ local }) => local === name)
  const marked = markedInFiles(tracer, taken ? `${taken.from}\\${taken.imported}` : name)
  return Array.from(marked, ([name, marks]) => ({ ...untold, name, marks }))
}

const untold = {
  types: [],
  getter: undefined,
  takes: undefined,
  isField: true,
  isPublic: false,
  isRead: true,
  isWritten: true,
  isNeeded: false,
  isExcluded: false,
}

const known = once((): WeakMap<TypeCode, readonly Part[]> => new WeakMap())

/** Those of a class, of its traits and of all that it builds on. */
export function partsOf(tracer: Tracing, entity: Entity, depth = 0): readonly Part[] {
  const { code, module } = entity
  const before = known(tracer).get(code)
  if (before) return before
  const parts = new Map(ownParts(tracer, entity).map((one) => [one.name, one]))
  for (const type of code.bases) {
    const of = tracer.meanings.of({ type, module })
    if ((of.is === 'defined' && of.code === code) || depth > 8 || type.is !== 'named') continue
    const above = of.is === 'defined' ? partsOf(tracer, of, depth + 1) : partsOutside(tracer, module, type)
    for (const one of above) {
      const own = parts.get(one.name)
      parts.set(one.name, own ? joined(own, one) : one)
    }
  }
  const all = [...parts.values()]
  known(tracer).set(code, all)
  return all
}

/** The texts that a mark names: `#[Groups(['order:read'])]`, `#[SerializedName('id')]`. */
export function textsIn(tracer: Tracing, { module }: Entity, mark: Mark | undefined): string[] {
  const said = new Marks(tracer, module).value(mark, 'groups', 'value', 'serializedName', 'name')
  return [plainTextOf(said) ?? itemsOf(said ?? unknown).map(plainTextOf)].flat().flatMap((one) => one ?? [])
}

export const hasMark = ({ marks }: Part, name: RegExp): boolean => marks.some((one) => name.test(one.name))

/** `#[NotBlank]`, and not for some requests alone: `#[NotBlank(groups: ['form'])]` */
export const isAlwaysChecked = ({ name, args }: Mark): boolean =>
  /^Not(?:Blank|Null)$/.test(name) &&
  /"Default"|^undefined$/.test(JSON.stringify(namedArgument(args, 'groups')) ?? 'undefined')
