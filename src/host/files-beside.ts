import { basename, dirname, join } from 'node:path'
import type { OpenApiDocument } from '../openapi/document'
import { parseSpec } from '../openapi/parse-spec'
import { withOtherFiles } from '../openapi/references/other-files'
import { readIfThere } from './read-if-there'

/** A document with the files in its folder, and below, that it refers to. What is no JSON or YAML counts as missing. */
export const withFilesBeside = (document: OpenApiDocument, path: string): Promise<OpenApiDocument> =>
  withOtherFiles(document, basename(path), async (name) => {
    const text = await readIfThere(join(dirname(path), name)).catch(() => null)
    try {
      return text === null ? undefined : parseSpec(text).document
    } catch {
      return undefined
    }
  })
