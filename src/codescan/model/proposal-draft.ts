import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { GapResolution } from './records'

/** What a person can change of a proposal, as JSON. */
export function proposalDraftText({ confidence: _, rationale: __, ...schemas }: GapResolution): string {
  return JSON.stringify(schemas, null, 2)
}

/** The members of a proposal that hold schemas. */
export const schemaNames = [
  'bodySchema',
  'pathSchema',
  'querySchema',
  'headerSchema',
  'cookieSchema',
  'responseSchemas',
  'responseHeaders',
  'sseEvents',
] as const

/** The proposal as somebody has edited it. Fails with a sentence that says what is wrong. */
export function checkEditedProposal(draft: string, { confidence, rationale }: GapResolution): GapResolution {
  const edited = tryJson(draft)
  if (edited === undefined) throw new Error('Invalid JSON. Fix the schema before accepting.')
  if (!isRecord(edited)) throw new Error('The proposal must be a JSON object.')
  if (
    edited.served !== false &&
    ![...schemaNames, 'address', 'server', 'signIn'].some((name) => edited[name])
  ) {
    throw new Error('Add at least one schema fragment before accepting.')
  }
  return { ...edited, confidence, ...(rationale && { rationale }) }
}
