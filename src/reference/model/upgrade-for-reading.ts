import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { readSpecTree } from '../../openapi/parse-spec'
import { upgradeToOpenApi32 } from '../../openapi/upgrade/upgrade-to-32'

/**
 * The document in the newest version, which knows no groups of tags: a reader finds the folders that the document has all
 * the same.
 */
export async function upgradeForReading(
  input: unknown,
  options?: Parameters<typeof upgradeToOpenApi32>[1],
): Promise<OpenApiDocument> {
  const upgraded = await upgradeToOpenApi32(input, options)
  const groups = ownMember(typeof input === 'string' ? readSpecTree(input) : input, 'x-tagGroups')
  return groups === undefined ? upgraded : { ...upgraded, 'x-tagGroups': groups }
}
