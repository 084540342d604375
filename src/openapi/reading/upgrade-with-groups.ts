import { recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../document'
import { readSpecTree } from '../parse-spec'
import { upgradeToOpenApi32 } from '../upgrade/upgrade-to-32'

/**
 * The document in the newest version, which knows no groups of tags: a reader finds the folders that the document has all
 * the same.
 */
export async function upgradeWithGroups(
  input: unknown,
  options?: Parameters<typeof upgradeToOpenApi32>[1],
): Promise<OpenApiDocument> {
  const upgraded = await upgradeToOpenApi32(input, options)
  const before = recordOf(typeof input === 'string' ? readSpecTree(input) : input)
  const groups = ownMember(before, 'x-tagGroups')
  if (groups === undefined) return upgraded
  const above = Object.keys(before).slice(0, Object.keys(before).indexOf('x-tagGroups'))
  const members = Object.entries(upgraded)
  members.splice(members.findLastIndex(([name]) => above.includes(name)) + 1, 0, ['x-tagGroups', groups])
  return Object.fromEntries(members)
}
