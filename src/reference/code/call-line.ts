const comment = /^\s*(?:\/\/|\/\*|#(?!include)|;;|\(\*)/

/**
 * The line where a program begins to call, counted from 0: it stands near the address. What comes before only
 * prepares it.
 */
export function callLine(program: string): number {
  const lines = program.split('\n')
  const address = lines.findIndex((line) => line.includes('://') && !comment.test(line))
  let first = Math.max(address, 0)
  while (first > 0 && lines[first - 1]!.trim() !== '' && !comment.test(lines[first - 1]!)) first--
  return first
}
