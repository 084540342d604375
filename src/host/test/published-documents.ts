import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpec } from '../../openapi/parse-spec'
import { upgradeToOpenApi32 } from '../../openapi/upgrade/upgrade-to-32'

const packages = join(import.meta.dirname, '../../../node_modules')

/** Documents of others: a very large one, and many small ones with all that schemas can say. */
const files = [
  '@octokit/openapi/generated/api.github.com.json',
  '@netlify/open-api/dist/swagger.json',
  '@figma/rest-api-spec/openapi/openapi.yaml',
  'rclone-openapi/openapi.json',
  ...['2.0/json', '3.0/json', '3.0/json/openapi-workshop', '3.1/json'].flatMap((folder) =>
    readdirSync(join(packages, '@readme/oas-examples', folder))
      .filter((name) => name.endsWith('.json'))
      .map((name) => `@readme/oas-examples/${folder}/${name}`),
  ),
]

export async function* publishedDocuments(): AsyncGenerator<{ file: string; document: OpenApiDocument }> {
  for (const file of files) {
    const spec = parseSpec(readFileSync(join(packages, file), 'utf8')).document as OpenApiDocument
    const document = 'swagger' in spec ? await upgradeToOpenApi32(spec, { validateResult: false }) : spec
    yield { file, document }
  }
}

/** Of the largest document only some: all take half a minute, nearly all of it the validator's. */
export const someOf = <Item>(items: readonly Item[]): Item[] => {
  const every = items.length > 1000 ? Number(process.env.KORRINDAL_EVERY ?? 23) : 1
  return items.filter((_, index) => index % every === 0)
}

const impossible = [
  /^circular-request-bodies.json post \/direct$/,
  /^discriminators.json patch \/embedded-discriminator$/,
  /^polymorphism.json post \/anything\/(?:one-of-object|one-of-object-ref|nested-one-of-ref)$/,
  /^schema-enums.json get \/anything\/strings$/,
  /^schema-types.json (?:put|patch) \/anything\/quirks\/polymorphism$/,
]

/**
 * Whether nothing could be sent that the document allows: the schema contradicts itself, wants a tree without an end, or
 * has two alternatives that nothing tells apart.
 */
export const hasImpossibleBody = (name: string): boolean => impossible.some((pattern) => pattern.test(name))
