import type { OpenApiDocument } from '../document'
import { documentPart } from '../document-part'
import { upgradeFrom20To30 } from './from-20-to-30'

/**
 * These paths alone with what they lead to, in the terms that all our readers know: 2.0 has its bodies among the
 * parameters, and its servers in pieces.
 */
export function currentPart(document: OpenApiDocument, paths: readonly string[]): OpenApiDocument {
  const part = documentPart(document, paths)
  // The upgrade keeps its input's parts, and changes them.
  return part.swagger === '2.0' ? upgradeFrom20To30({ info: {}, ...structuredClone(part) }) : part
}
