import type { JsonObject } from '../../../base/record'
import { fragmentTo } from '../../../openapi/json-pointer'
import type { DocumentPath } from '../document-path'
import { JsonDocumentModel, objectKeys } from '../json-document-model'
import { YamlLineModel } from '../yaml/line-model'

/** Components by the member that refers to them; anything else refers to a schema. */
const kinds: Record<string, string> = {
  parameters: 'parameters',
  responses: 'responses',
  requestBody: 'requestBodies',
  headers: 'headers',
  examples: 'examples',
  links: 'links',
  callbacks: 'callbacks',
}

/**
 * What may follow "$ref" at this path of an OpenAPI document: the components of the fitting kind. Nothing in a
 * document without any.
 */
export function referenceSchema(
  text: string,
  notation: 'json' | 'yaml',
  parentPath: DocumentPath,
): JsonObject | undefined {
  const kind = kinds[String(parentPath.at(-2))] ?? kinds[String(parentPath.at(-1))] ?? 'schemas'
  // OpenAPI 2.0 keeps its components at the root.
  const places = [['components', kind], [kind === 'schemas' ? 'definitions' : kind]]
  const references = places.flatMap((place) =>
    namesIn(text, notation, place).map((name) => `#${fragmentTo([...place, name])}`),
  )
  return references.length > 0 ? { type: 'string', enum: references } : undefined
}

function namesIn(text: string, notation: 'json' | 'yaml', place: string[]): string[] {
  if (notation === 'json') return objectKeys(JsonDocumentModel.of(text).findNode(place))
  return YamlLineModel.of(text)
    .nodes.filter(
      ({ path }) => path.length === place.length + 1 && place.every((key, index) => path[index] === key),
    )
    .map(({ key }) => key)
}
