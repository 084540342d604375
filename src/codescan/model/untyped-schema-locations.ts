import { isRecord, listOf, recordOf } from '../../base/record'

const annotations = new Set(['description', 'title', 'example', 'examples'])
const mostLocations = 50
const deepest = 30

/** Where the schemas of an operation say nothing, as people read it: `requestBody (application/json).items[].name`. */
export function untypedSchemaLocations(operation: unknown): string[] {
  const found: string[] = []
  const visit = (schema: unknown, location: string, depth = 0): void => {
    if (depth > deepest || found.length >= mostLocations) return
    const saysNothing = (value: object) =>
      Object.keys(value).every((name) => name.startsWith('x-') || annotations.has(name))
    if (schema === undefined || schema === null || (isRecord(schema) && saysNothing(schema))) {
      found.push(location)
      return
    }
    if (!isRecord(schema) || Object.hasOwn(schema, '$ref')) return
    for (const [name, property] of Object.entries(recordOf(schema.properties))) {
      visit(property, `${location}.${name}`, depth + 1)
    }
    if (schema.type === 'array') visit(schema.items, `${location}[]`, depth + 1)
    for (const keyword of ['oneOf', 'anyOf', 'allOf']) {
      listOf(schema[keyword]).forEach((part, index) => {
        visit(part, `${location}.${keyword}[${index}]`, depth + 1)
      })
    }
  }
  const visitContent = (content: unknown, location: string) => {
    for (const [mediaType, media] of Object.entries(recordOf(content))) {
      const { schema, itemSchema } = recordOf(media)
      visit(schema ?? itemSchema, `${location} (${mediaType})`)
    }
  }

  const { parameters, requestBody, responses } = recordOf(operation)
  for (const parameter of listOf(parameters)) {
    if (!isRecord(parameter) || '$ref' in parameter || 'content' in parameter) continue
    visit(parameter.schema, `${parameter.in}.${parameter.name}`)
  }
  visitContent(recordOf(requestBody).content, 'requestBody')
  for (const [status, response] of Object.entries(recordOf(responses))) {
    visitContent(recordOf(response).content, `responses.${status}`)
  }
  return found
}
