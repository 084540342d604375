import type { Knowledge, Native } from '../../program/natives'
import { type Input, oneOf, type Typed, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'

// Servers that are generated of a document read each parameter with a function of `runtime`, into a variable of its type:
// `runtime.BindQueryParameter("form", true, false, "limit", ctx.QueryParams(), &params.Limit)`

const bind =
  (inputOf: (args: readonly Value[]) => Input | undefined): Native =>
  ({ tracer, args }) => {
    const input = inputOf(args)
    const into = args.flatMap((one) => typeOf(oneOf(one)) ?? []).at(-1)
    if (input && into) input.schema = schemasOf(tracer).ofType(into)
    return unknown
  }

/** The type of a variable, which may be a pointer or a list. */
function typeOf(one: Value): Typed | undefined {
  if (one.is === 'list') {
    const item = typeOf(oneOf(one.items[0]))
    return item && { ...item, type: { is: 'list', of: item.type } }
  }
  if (one.is !== 'instance') return undefined
  const { type } = one.typed
  return type.is === 'nullable' ? { ...one.typed, type: type.of } : one.typed
}

const inputIn = (args: readonly Value[]): Input | undefined =>
  args.flatMap((one) => (one.is === 'input' ? [one.input] : []))[0]

export const boundParameters: NonNullable<Knowledge['calls']> = {
  ...each(
    'runtime.BindStyledParameter runtime.BindStyledParameterWithLocation runtime.BindStyledParameterWithOptions',
    bind(inputIn),
  ),
  ...each(
    'runtime.BindQueryParameter runtime.BindQueryParameterWithOptions',
    bind(([, , required, name, ...rest]) => {
      const query = inputIn(rest)
      if (name?.is !== 'text' || !query) return undefined
      const input = query.get(name.text)
      if (required?.is === 'constant') input.required = required.value === true
      return input
    }),
  ),
}
