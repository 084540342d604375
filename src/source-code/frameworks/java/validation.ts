import type { FunctionCode, Parameter } from '../../code'
import type { Contract } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { allOf, type Module, type Value } from '../../program/values'
import { schemasOf } from '../../types/schemas'
import { type Marks, sameMethod } from '../marks'
import type { Reading } from '../routes'
import { sourceOf } from './guards'

// Which constraints of a request body are checked: those of the groups that its handler names.

/** `@Constraint(validatedBy = …)` of the program itself, as far as one refuses null. */
const ownConstraints = once(
  (tracer: Tracing): ReadonlySet<string> =>
    new Set(
      tracer.program.building('java', 'ConstraintValidator').flatMap((module) =>
        [...module.types.values()].flatMap(({ code }) => {
          const isValid = code.methods.find(({ name }) => name === 'isValid')
          const [checked] = code.bases.flatMap((base) =>
            base.is === 'named' && base.name === 'ConstraintValidator' ? base.of : [],
          )
          const isOne = isValid && refusesNull.test(sourceOf(tracer, module, isValid))
          return isOne && checked?.is === 'named' ? [checked.name] : []
        }),
      ),
    ),
)
/** `if (value == null || …) return false;`, `return value != null && …;` */
const refusesNull =
  /(?:==\s*null|\bnull\s*==)[^;{}&]*\)\s*\{?\s*return\s+false|\breturn\s+(?:\w+\s*!=\s*null|null\s*!=\s*\w+)/

export function noteConstraints(tracer: Tracing): void {
  schemasOf(tracer).habits.refusingNull ??= ownConstraints(tracer)
}

/** `Update.class`, and what that interface builds on; undefined where a package says that. */
function groupsOf(tracer: Tracing, one: Value, depth = 0): string[] | undefined {
  const [typed] = one.is === 'outside' ? (one.types ?? []) : []
  if (typed?.type.is === 'named' && /(?:^|\.)Default$/.test(typed.type.name)) return ['Default']
  if (one.is !== 'type' || depth > 5) return undefined
  const above = one.code.bases.map((type) => {
    const of = tracer.meanings.of({ type, module: one.module })
    if (of.is === 'foreign') return /(?:^|\.)Default$/.test(of.name) ? ['Default'] : undefined
    return of.is === 'defined'
      ? groupsOf(tracer, { ...one, code: of.code, module: of.module }, depth + 1)
      : []
  })
  return above.includes(undefined) ? undefined : [one.code.name, ...above.flatMap((some) => some ?? [])]
}

/** `@Valid`, `@Validated({ Insert.class })`; without such an annotation nothing is checked. */
export function groupsChecked(tracer: Tracing, marks: Marks, { marks: own }: Parameter): Contract['groups'] {
  const mark = own.find(({ name }) => name.startsWith('Valid'))
  if (!mark) return []
  const said = mark.args.length > 0 ? marks.value(mark, 'value') : undefined
  if (!said) return ['Default']
  const groups = (said.is === 'list' ? said.items : allOf(said)).map((one) => groupsOf(tracer, one))
  return groups.includes(undefined) ? undefined : groups.flatMap((some) => some ?? [])
}

/** `org.shop.cars.CarManager` beside `org.shop.web`: the same people keep their rules in a package, and it is not here. */
function keepsRulesElsewhere({ program }: Tracing, { code }: Module): boolean {
  const house = /^(?:[a-z]{2}\.)?[\w]+\.\w+\./.exec(`${code.space}.`)?.[0]
  return code.imports.some(
    ({ local, from }) =>
      house !== undefined &&
      `${from}.`.startsWith(house) &&
      /(?:Manager|Service)$/.test(local) &&
      program.defining('java', local).length === 0,
  )
}

/** Code may call a validator itself, and a store checks its entities before it keeps them. */
export function mayCheckLater({ tracer, contract, route }: Reading): boolean {
  const typed = contract.body.typed
  const meaning = typed && tracer.meanings.of(typed)
  return (
    (meaning?.is === 'defined' && meaning.code.marks.some(({ name }) => name === 'Entity')) ||
    (!/search|find|query|filter/i.test(route.path) && keepsRulesElsewhere(tracer, route.module)) ||
    [...contract.helpers].some(([code, module]) =>
      [sourceOf(tracer, module, code), ...promisesOf(tracer, code, module)].some((source) =>
        checksIt.test(source),
      ),
    )
  )
}
const checksIt = /\bvalidat\w*\(|\bvalidator\b|@Valid\b/i

/** What interfaces say of a method: `void add(@Valid Car car)` holds for whatever class does that. */
const promisesOf = (tracer: Tracing, code: FunctionCode, module: Module): string[] =>
  [...module.types.values()].flatMap(({ code: type }) =>
    type.methods.some(({ line }) => line === code.line)
      ? type.bases.flatMap((base) => {
          const of = tracer.meanings.of({ type: base, module })
          const method = of.is === 'defined' ? sameMethod(of.code.methods, code) : undefined
          return of.is === 'defined' && method ? [sourceOf(tracer, of.module, method)] : []
        })
      : [],
  )
