import type { Expression, Field, FunctionCode, Type, TypeCode } from '../../code'
import { noteChecked } from '../../libraries/csharp-validation'
import { hasNullables } from '../../program/links/csharp-nullables'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Module, Typed } from '../../program/values'
import { isNeeded, refusesNull } from '../../types/csharp'
import { isReference } from '../../types/csharp-references'

// What a request has to bring: ASP.NET and packages refuse one without it before any handler sees it.

/** Whether a program sets this anywhere. */
export const sets = (setting: RegExp) =>
  once(({ program }: Tracing) =>
    program.paths.some(
      (path) => path.endsWith('.cs') && setting.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
    ),
  )

/** `[ApiController]` answers 400 for a null where the type has no question mark, unless the program doesn't want that. */
const letsNullsPass = sets(
  /\bSuppress(?:ImplicitRequiredAttributeForNonNullableReferenceTypes|ModelStateInvalidFilter)\s*=\s*true/,
)

export const isStrict = (tracer: Tracing, { path }: Module): boolean | undefined =>
  letsNullsPass(tracer) ? false : hasNullables(tracer.program, path)

type Defined = Meaning & { is: 'defined' }

/** `= null!` promises what only the request can bring. */
const isUnset = ({ value, optional, computed }: Field): boolean =>
  !optional && !computed && (value === undefined || (value.is === 'constant' && value.value === null))

/** The constructor that a request is read with. */
function makerOf({ methods }: TypeCode): FunctionCode | undefined {
  const makers = methods.filter(({ name }) => name === 'constructor')
  const isMarked = ({ marks }: FunctionCode) => marks.some(({ name }) => name === 'JsonConstructor')
  return makers.find(isMarked) ?? makers.find(({ parameters }) => parameters.length === 0) ?? makers[0]
}

/** The name that an expression fails without: that of `name` in `name.Trim().ToLower()` */
function rootOf(one: Expression | undefined): string | undefined {
  if (one?.is === 'name') return one.name
  if (one?.is === 'call') return one.to.is === 'member' ? rootOf(one.to) : undefined
  return one?.is === 'member' && !one.isIfThere ? rootOf(one.of) : undefined
}

/** `Name = name ?? "new"` fills it whatever comes, and `Name = name.Trim()` has it from the request. */
function filledIn(owner: TypeCode): ReadonlySet<string> {
  const { body = [], parameters = [] } = makerOf(owner) ?? {}
  const filled = body.flatMap((one) => {
    const put = one.is === 'set' ? one : one.is === 'do' && one.value.is === 'put' ? one.value : undefined
    const { to, value } = put ?? {}
    const isHanded = parameters.some(({ name }) => name === rootOf(value))
    return !isHanded && (to?.is === 'name' || to?.is === 'member') ? to.name : []
  })
  return new Set(filled)
}

function noteNonNull(tracer: Tracing, owner: Defined, seen: Set<unknown>): void {
  const { code, module, bound } = owner
  const { fields } = code
  if (seen.has(fields)) return
  seen.add(fields)
  const filled = filledIn(code)
  const { needed } = tracer.contract
  const strict = isStrict(tracer, module)
  for (const field of fields) {
    const { type, name } = field
    if (!type) continue
    const typed = { type, module, bound }
    const isGiven = isUnset(field) && !filled.has(name)
    const isMarked = field.marks.some((mark) => isNeeded(mark) && refusesNull(mark))
    if (isMarked || (strict && isGiven && isReference(tracer, typed)))
      needed.set(fields, (needed.get(fields) ?? new Set()).add(name))
    for (const held of heldIn(tracer, typed)) noteNonNull(tracer, held, seen)
  }
  for (const base of tracer.meanings.bases(owner)) {
    const above = tracer.meanings.of(base)
    if (above.is === 'defined') noteNonNull(tracer, above, seen)
  }
}

/** The type itself, or that of the items of a list. */
function heldIn(tracer: Tracing, typed: Typed): Defined[] {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'defined') return meaning.code.sort === 'enum' ? [] : [meaning]
  if (meaning.is === 'foreign') return meaning.of.flatMap((one) => heldIn(tracer, one))
  const { type } = meaning
  const inner: Type | undefined = type.is === 'nullable' || type.is === 'list' ? type.of : undefined
  return inner ? heldIn(tracer, { ...meaning.typed, type: inner }) : []
}

/**
 * Notes the fields that a request has to bring of a type.
 * @param isChecked whether the framework refuses a null where the type has no question mark
 */
export function noteAsked(tracer: Tracing, typed: Typed, isChecked: boolean): void {
  for (const one of heldIn(tracer, typed)) {
    if (isChecked) noteNonNull(tracer, one, new Set())
    noteChecked(tracer, one)
  }
}
