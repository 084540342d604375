import type { OpenApiDocument } from '../document'
import { parseSpec } from '../parse-spec'
import { upgradeWithGroups } from '../reading/upgrade-with-groups'
import { updateSpec } from '../update-spec'

/**
 * The text of a document in the terms of OpenAPI 3.2. What says the same there stays as it was written.
 *
 * @param whole what its upgrade begins with, if that is more than the text says
 */
export async function upgradeText(
  text: string,
  whole?: unknown,
  change = (document: OpenApiDocument) => document,
): Promise<string> {
  const spec = parseSpec(text)
  return updateSpec(spec, change(await upgradeWithGroups(whole ?? spec.document)))
}
