import type { Parameter } from '../document'
import { withoutSecrets } from '../secrets/without-secrets'
import { expandVariables } from './expand-variables'
import { groupBy } from './group-by'
import { schemaOfTexts, typedValue } from './infer-schema'
import type { FoundParameter, PlacedRequest } from './placed-request'

/**
 * The parameters of all requests of an operation. The examples are the first request's, so that what is sent without a
 * change is one of the requests and no mixture.
 */
export function parametersOf(
  path: string,
  group: readonly PlacedRequest[],
  variables: ReadonlyMap<string, string>,
): Parameter[] {
  // Whoever gets the document alone has no variables.
  const known = ({ value, ...field }: FoundParameter) => ({
    ...field,
    value: withoutSecrets(expandVariables(value, variables)),
  })
  const found = group.map((request) => foundIn(request, path).map(known))
  const first = new Set(found[0])
  const lists = new Set(found.flatMap(repeated))
  return [...groupBy(found.flat(), keyOf)].map(([key, uses]) => {
    const [{ in: place, name }] = uses as [FoundParameter]
    const own = uses.filter((use) => first.has(use))
    const sent = valuesOf(own.filter(({ disabled }) => !disabled))
    const offered = valuesOf(own)
    const all = valuesOf(uses)
    const isList = lists.has(key)
    const schema = schemaOfTexts(all)
    const description = uses.find((use) => use.description)?.description
    return {
      name,
      in: place,
      ...(description && { description: withoutSecrets(description) }),
      ...(place === 'path' && { required: true }),
      schema: isList
        ? { type: 'array', items: schema }
        : sent.length > 0 && offered.length > 1
          ? { ...schema, examples: offered }
          : schema,
      ...(sent.length > 0 && { example: isList ? sent : sent[0] }),
    }
  })
}

/** What one request sends several times, as in "?tag=a&tag=b". */
const repeated = (fields: readonly FoundParameter[]): string[] =>
  fields
    .filter(({ disabled }) => !disabled)
    .map(keyOf)
    .filter((key, index, keys) => keys.indexOf(key) < index)

/** What a request sends, in a line. */
export const valuesText = (request: PlacedRequest, path: string): string =>
  inCode(
    foundIn(request, path)
      .filter(({ value, disabled }) => value && !disabled)
      .map(({ name, value }) => `${name}=${value}`),
  )

/** Names of headers are the same in any case. */
const keyOf = ({ in: place, name }: FoundParameter): string =>
  `${place} ${place === 'header' ? name.toLowerCase() : name}`

function foundIn({ address, parameters }: PlacedRequest, path: string): FoundParameter[] {
  const pathNames = [...path.matchAll(/\{([^{}]*)\}/g)].map(([, name]) => name!)
  const inPath = address.pathValues.map((field, index) => ({ ...field, in: 'path', name: pathNames[index]! }))
  return [...inPath, ...parameters].map((field) => ({
    ...field,
    value: withoutSecrets(field.value),
  }))
}

const inCode = (values: readonly unknown[]): string =>
  values.map((value) => `\`${String(value).replaceAll('`', "'").replace(/\s+/g, ' ')}\``).join(', ')

const valuesOf = (fields: readonly FoundParameter[]): unknown[] => [
  ...new Set(
    fields
      .map(({ value }) => value)
      .filter(Boolean)
      .map(typedValue),
  ),
]
