/** FNV-1a over the text's UTF-16 units. */
export function hashOf(text: string): number {
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  }
  return hash >>> 0
}

/** 8 hex digits that tell which version of a document something was made for. */
export const fingerprint = (text: string): string => hashOf(text).toString(16).padStart(8, '0')
