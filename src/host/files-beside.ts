import { basename, dirname, join } from 'node:path'
import type { OpenApiDocument } from '../openapi/document'
import { parseSpec } from '../openapi/parse-spec'
import { withOtherFiles } from '../openapi/reading/join-files'
import { type ReferredFiles, readReferredFiles } from '../openapi/reading/other-files'
import { readIfThere } from './read-if-there'

/** Reads the files beside this one, by their names from its folder. What is no JSON or YAML counts as missing. */
const readerBeside =
  (path: string, onFile?: (path: string) => void) =>
  async (name: string): Promise<unknown> => {
    const file = join(dirname(path), name)
    onFile?.(file)
    const text = await readIfThere(file).catch(() => null)
    try {
      return text === null ? undefined : parseSpec(text).document
    } catch {
      return undefined
    }
  }

/**
 * A document with the files in its folder, and below, that it refers to.
 *
 * @param onFile told of each file that is looked for
 */
export const withFilesBeside = (
  document: OpenApiDocument,
  path: string,
  onFile?: (path: string) => void,
): Promise<OpenApiDocument> => withOtherFiles(document, basename(path), readerBeside(path, onFile))

/** What these references of a document lead to; nothing for one that lies in no file. */
export const referredFiles = (
  references: readonly string[],
  path: string | undefined | null,
  onFile?: (path: string) => void,
): Promise<ReferredFiles> =>
  readReferredFiles(path ? references : [], basename(path ?? ''), readerBeside(path ?? '', onFile))
