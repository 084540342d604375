import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { OpenApiDocument } from '../src/openapi/document'

const path = createRequire(import.meta.url).resolve('@octokit/openapi/package.json')

/** A published document of 13 MB with over 1,000 operations, as JSON text. */
export const largeDocument = (): string =>
  readFileSync(path.replace('package.json', 'generated/api.github.com.json'), 'utf8')

/** The same API many times in one document, each time under other paths, tags and names. */
export function hugeDocument(copies: number): OpenApiDocument {
  const text = JSON.stringify(JSON.parse(largeDocument()))
  const whole: OpenApiDocument = JSON.parse(text)
  for (let copy = 2; copy <= copies; copy++) {
    const renamed = text
      .replace(/"#\/components\/\w+\//g, `$&v${copy}-`)
      .replace(/"(?:operationId":|tags":\[)"/g, `$&v${copy}-`)
    const { paths, components }: OpenApiDocument = JSON.parse(renamed)
    for (const [key, item] of Object.entries(paths!)) whole.paths![`/v${copy}${key}`] = item
    for (const [kind, members] of Object.entries(components!)) {
      const all = (whole.components as Record<string, Record<string, unknown>>)[kind]!
      for (const [name, member] of Object.entries(members!)) all[`v${copy}-${name}`] = member
    }
  }
  return whole
}
