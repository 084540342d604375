export const maxDepth = 200
/** What aliases may add, in characters. */
const maxRepeated = 20_000_000

/**
 * Refuses what can't be written out as a tree: YAML aliases can close a circle, and a few lines of them can stand for
 * gigabytes. Whatever passes may be walked by plain recursion.
 *
 * @param textLength the length of the text that the value was read from: without aliases it never holds more
 */
export function assertTree(root: unknown, textLength = 0): void {
  let left = textLength + maxRepeated
  const visit = (value: object, depth: number) => {
    if (depth > maxDepth)
      throw new Error(`The document contains itself or is nested over ${maxDepth} levels deep.`)
    for (const key in value) {
      const member = (value as Record<string, unknown>)[key]
      left -= typeof member === 'string' ? key.length + member.length : key.length + 1
      if (left < 0) throw new Error('The aliases of the document expand to too much data.')
      if (typeof member === 'object' && member !== null) visit(member, depth + 1)
    }
  }
  if (typeof root === 'object' && root !== null) visit(root, 1)
}
