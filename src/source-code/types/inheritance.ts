import type { JsonObject } from '../../base/record'
import { named, type Type, type TypeCode } from '../code'
import { basicSchema } from '../program/holding'
import type { Meaning } from '../program/meanings'
import type { Derived, Tracing } from '../program/natives'
import type { Module } from '../program/values'
import { isTestFile } from '../test-files'

// What a type builds on, and what builds on it.

/** So many types stand above another one. */
export const mostAbove = 12

/** A type that builds on another. */
interface Below {
  type: Type
  module: Module
  name?: string
}

export function codesAbove(tracer: Tracing, meaning: Meaning, depth = 0): TypeCode[] {
  if (meaning.is !== 'defined' || depth > mostAbove) return []
  return tracer.meanings.bases(meaning).flatMap((base) => {
    const of = tracer.meanings.of(base)
    return of.is === 'defined' ? [of.code, ...codesAbove(tracer, of, depth + 1)] : []
  })
}

/** The types of the program that stand below one and can be made. */
export function buildingOn(tracer: Tracing, above: TypeCode, { language }: Module, depth = 0): Below[] {
  const isAbove = (module: Module) => (type: Type) => {
    const of = tracer.meanings.of({ type, module })
    return of.is === 'defined' && of.code === above
  }
  return tracer.program.building(language, above.name).flatMap((module) =>
    isTestFile(module.path)
      ? []
      : [...module.types.values()].flatMap(({ code }) => {
          if (!code.bases.some(isAbove(module))) return []
          if (!code.abstract && code.sort !== 'interface') return [{ type: named(code.name), module }]
          return depth < mostAbove ? buildingOn(tracer, code, module, depth + 1) : []
        }),
  )
}

/** `class Status(AppEnum)`, where `AppEnum` has no choices of its own. */
export function buildsOnChoice(tracer: Tracing, meaning: Meaning & { is: 'defined' }, depth = 0): boolean {
  return tracer.meanings.bases(meaning).some((base) => {
    const of = tracer.meanings.of(base)
    if (of.is !== 'defined' || of.code === meaning.code || depth > mostAbove) return false
    return of.code.sort === 'enum' || buildsOnChoice(tracer, of, depth + 1)
  })
}

/** `class OrderId(UUID)` in Python is one, whatever else it can do. */
export function plainAbove(
  tracer: Tracing,
  { code, module }: Meaning & { is: 'defined' },
  depth = 0,
): JsonObject | undefined {
  if (module.language !== 'python' || code.sort !== 'class' || depth > 5) return undefined
  for (const type of code.bases) {
    const base = tracer.meanings.of({ type, module })
    const isOther = base.is === 'defined' && base.code !== code
    const found = isOther
      ? plainAbove(tracer, base, depth + 1)
      : base.is === 'foreign'
        ? basicSchema(base.name, 'python')
        : undefined
    if (found && /^(?:string|integer|number)$/.test(`${found.type}`)) return { ...found }
  }
  return undefined
}

/** A package may say what its types are by more than their fields, also of those that build on them in between. */
export function derivedBy(
  tracer: Tracing,
  meaning: Meaning & { is: 'defined' },
  depth = 0,
): Derived | undefined {
  for (const base of tracer.meanings.bases(meaning)) {
    const of = tracer.meanings.of(base)
    const found =
      of.is === 'foreign'
        ? tracer.derived(of.name)
        : of.is === 'defined' && depth < mostAbove
          ? derivedBy(tracer, of, depth + 1)
          : undefined
    if (found) return found
  }
  return undefined
}

/** `class Orders(LimitOffsetPage[Order]): pass`: all that it holds is written in a package. */
export function isElsewhere(tracer: Tracing, meaning: Meaning & { is: 'defined' }): boolean {
  return tracer.meanings.bases(meaning).some((base) => {
    const of = tracer.meanings.of(base)
    return of.is === 'foreign' && !holdsNothing.test(of.name)
  })
}

/** Types that others build on for what they can do: these bring no data. */
const holdsNothing =
  /(?:^|[.:\\])(?:[Oo]bject|BaseModel|SQLModel|ABC|Generic|Protocol|Serializable|Cloneable|I[A-Z]\w*)$/
