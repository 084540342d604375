import type { MediaType } from '../../openapi/document'

/** The entry that examples are made of: JSON where there is any, else the first. */
export function preferredMediaEntry(
  content: Record<string, MediaType> | undefined,
): [type: string, media: MediaType] | undefined {
  const entries = Object.entries(content ?? {})
  return entries.find(([type]) => type.toLowerCase().includes('application/json')) ?? entries[0]
}
