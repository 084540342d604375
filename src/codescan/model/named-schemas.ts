import { ownMember } from '../../openapi/document'
import { fragmentKeys } from '../../openapi/json-pointer'

/** The name of the schema that a reference leads to; undefined for one that leads elsewhere. */
export function referredSchema(reference: string): string | undefined {
  const [components, section, name] = reference.startsWith('#/') ? fragmentKeys(reference.slice(1)) : []
  return components === 'components' && section === 'schemas' ? name : undefined
}

/** The names of all schemas that a value refers to, those of others included. */
export function namedSchemas(value: unknown, schemas: unknown): string[] {
  const found = new Set<string>()
  const follow = (part: unknown): void => {
    for (const [, name] of JSON.stringify(part ?? null).matchAll(/"#\/components\/schemas\/([^"]+)"/g)) {
      if (found.has(name!)) continue
      found.add(name!)
      follow(ownMember(schemas, name!))
    }
  }
  follow(value)
  return [...found]
}
