import type { Parameter } from '../document'
import { openText } from './credentials'
import { expandVariables } from './expand-variables'
import { groupBy } from './group-by'
import { schemaOfAll, typedValue } from './infer-schema'
import type { FoundParameter, PlacedRequest } from './placed-request'

/** The parameters of all requests of an operation, with their values as examples. */
export function parametersOf(
  path: string,
  group: readonly PlacedRequest[],
  variables: ReadonlyMap<string, string>,
): Parameter[] {
  const pathNames = [...path.matchAll(/\{([^{}]*)\}/g)].map(([, name]) => name!)
  const found = group.flatMap(({ address, parameters }): FoundParameter[] => [
    ...address.pathValues.map((field, index) => ({ ...field, in: 'path', name: pathNames[index]! })),
    ...parameters,
  ])
  // Names of headers are the same in any case.
  const byName = groupBy(
    found,
    ({ in: place, name }) => `${place} ${place === 'header' ? name.toLowerCase() : name}`,
  )
  return [...byName.values()].map((uses) => {
    const [{ in: place, name }] = uses as [FoundParameter]
    const valuesOf = (fields: readonly FoundParameter[]) => [
      ...new Set(
        fields
          .map(({ value }) => openText(expandVariables(value, variables)))
          .filter(Boolean)
          .map(typedValue),
      ),
    ]
    const sent = valuesOf(uses.filter(({ disabled }) => !disabled))
    const all = valuesOf(uses)
    const schema = all.length > 0 ? schemaOfAll(all) : { type: 'string' }
    const description = uses.find((use) => use.description)?.description
    return {
      name,
      in: place,
      ...(description && { description: openText(description) }),
      ...(place === 'path' && { required: true }),
      // Only the example of a parameter is sent by itself.
      schema: all.length > 1 || (all.length > 0 && sent.length === 0) ? { ...schema, examples: all } : schema,
      ...(sent.length > 0 && { example: sent[0] }),
    }
  })
}
