import { basename, dirname, join } from 'node:path'
import { type JsonObject, recordOf } from '../base/record'
import type { OpenApiDocument } from '../openapi/document'
import { parseSpec } from '../openapi/parse-spec'
import { filesKey, withOtherFiles } from '../openapi/reading/other-files'
import type { ReferredFiles } from '../openapi/reading/referred-files'
import { readIfThere } from './read-if-there'

/**
 * A document with the files in its folder, and below, that it refers to. What is no JSON or YAML counts as missing.
 *
 * @param onFile told of each file that was looked for
 */
export const withFilesBeside = (
  document: OpenApiDocument,
  path: string,
  onFile?: (path: string) => void,
): Promise<OpenApiDocument> =>
  withOtherFiles(document, basename(path), async (name) => {
    const file = join(dirname(path), name)
    onFile?.(file)
    const text = await readIfThere(file).catch(() => null)
    try {
      return text === null ? undefined : parseSpec(text).document
    } catch {
      return undefined
    }
  })

/** What these references of a document lead to; nothing for one that lies in no file. */
export async function referredFiles(
  references: readonly string[],
  path: string | undefined | null,
): Promise<ReferredFiles> {
  const paths = Object.fromEntries(references.map(($ref) => [$ref, { $ref }]))
  const whole: OpenApiDocument & JsonObject = path ? await withFilesBeside({ paths }, path) : { paths }
  return {
    references: Object.fromEntries(
      Object.entries(whole.paths!).map(([written, { $ref }]) => [written, $ref!]),
    ),
    files: recordOf(whole[filesKey]),
  }
}
