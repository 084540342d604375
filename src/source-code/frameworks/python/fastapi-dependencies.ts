import type { Argument, Expression, FunctionCode, Parameter } from '../../code'
import { behindPartial } from '../../libraries/python'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import {
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  type Scope,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import type { Reading } from '../routes'

// What handlers of FastAPI, and whatever they depend on, ask for in their parameters.

/** How a parameter is said to come: `Query(…)`, also within `Annotated[…]`. */
export interface Source {
  name: string
  args: readonly Argument[]
  value: Expression
  module: Module
}

/** `def make_router(check): def show(user=Depends(check))`: a function within another one sees what that was handed. */
export const scopeOf = ({ module }: Source, around: Scope): Scope =>
  module === around.module ? around : module.scope

export function sourceOf(
  value: Expression | undefined,
  module: Module,
  meaning?: Meaning,
  /** Finds out what functions and names of the program stand for: `Annotated[Role, RoleACL('admin')]`. */
  tracer?: Tracing,
  around = module.scope,
): Source | undefined {
  const within = meaning?.is === 'foreign' && meaning.name.endsWith('Annotated') ? meaning.of.slice(1) : []
  const calls = [
    { value, module },
    ...within.map(({ type, module }) => ({ value: type.is === 'of-value' ? type.value : undefined, module })),
  ]
  for (const { value: one, module } of calls) {
    const made =
      one && tracer ? madeBy(tracer, one, module === around.module ? around : module.scope) : undefined
    if (made) return made
    if (one?.is !== 'call') continue
    const name = one.to.is === 'name' || one.to.is === 'member' ? one.to.name : ''
    if (/^(?:Query|Path|Header|Cookie|Body|Form|File|Depends|Security)$/.test(name))
      return { name, args: one.args, value: one, module }
  }
  return undefined
}

/** `SessionDep = Depends(session)`, what gives back such a thing, and `checks['read']`, which holds it */
function madeBy(tracer: Tracing, value: Expression, scope: Scope): Source | undefined {
  const called = value.is === 'call' ? value.to : value
  const to = called.is === 'item' ? called.of : called
  if (to.is !== 'name' || /^(?:Query|Path|Header|Cookie|Body|Form|File|Depends|Security|None)$/.test(to.name))
    return undefined
  const made = oneOf(tracer.evaluate(value, scope))
  const isDependency = made.is === 'outside' && made.path === 'fastapi.dependency'
  return isDependency ? { name: 'Depends', args: [], value, module: scope.module } : undefined
}

/** `Depends(user)` stands for that function, type or scheme; `Depends()` alone for what the type says. */
export function dependedOn(reading: Reading, value: Value, typed?: Typed, of?: Parameter): Value {
  const one = oneOf(value)
  const said = behindPartial(
    one.is === 'outside' && one.path === 'fastapi.dependency' ? oneOf(one.data as Value) : one,
  )
  const isItself = said.is === 'function' && of !== undefined && said.code.parameters.includes(of)
  const on = isItself ? loadedAs(reading, said) : said
  if (on.is !== 'unknown' || !typed) return on
  let meaning = reading.tracer.meanings.of(typed)
  if (meaning.is === 'foreign' && meaning.name.endsWith('Annotated') && meaning.of[0])
    meaning = reading.tracer.meanings.of(meaning.of[0])
  if (meaning.is === 'foreign') return outside(meaning.name)
  return meaning.is === 'defined'
    ? { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
    : on
}

/** `def check(key = Depends(check))` means what had its name before: something that the file has loaded. */
function loadedAs({ tracer }: Reading, { code, scope: { module } }: Located<'function'>): Value {
  const from = module.code.imports.find(({ local }) => local === code.name)
  return from ? oneOf(tracer.names.brought(module, from, 'value')) : unknown
}

/** What a type is made with, as it or one above it says; the fields of a dataclass, if none does. */
export function parametersOf(
  { tracer }: Pick<Reading, 'tracer'>,
  type: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): readonly Parameter[] {
  const { code } = type
  const maker = code.methods.find(({ name }) => name === '__init__')
  if (maker) return maker.parameters
  if (code.marks.some(({ name }) => /(?:^|\.)dataclass$/.test(name)))
    return code.fields.map((field) => ({ ...field, marks: [] }))
  for (const base of depth < 8 ? code.bases : []) {
    const of = tracer.meanings.of({ type: base, module: type.module })
    if (of.is === 'foreign' && /(?:BaseModel|NamedTuple|TypedDict)$/.test(of.name))
      return code.fields.map((field) => ({ ...field, marks: [] }))
    const found = of.is === 'defined' && of.code !== code ? parametersOf({ tracer }, of, depth + 1) : []
    if (found.length > 0) return found
  }
  return []
}

/** What a function asks for; `@with_signature(…)` has FastAPI see something else than what is written. */
export const askedBy = ({ marks, parameters }: FunctionCode): readonly Parameter[] =>
  marks.some(({ name }) => /(?:^|\.)with_signature$/.test(name)) ? [] : parameters

/** `Depends(RoleChecker(['admin']))` calls that object. */
export function calledOf({ tracer, route }: Reading, on: Value): Located<'function'> | undefined {
  const made = on.is === 'object' || on.is === 'instance' ? on : undefined
  const own = made && oneOf(tracer.member(made, '__call__', route.module))
  return own?.is === 'function' ? { ...own, self: made! } : undefined
}

/** `class TokenBearer(HTTPBearer)`: what an object builds on. */
export const aboveOf = (on: Value): Value | undefined => membersOf(on).get('super')
