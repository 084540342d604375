import { readFileSync } from 'node:fs'

/** The text of a file, which some editors of Windows write as UTF-16. */
export function textOfFile(path: string): string {
  const bytes = readFileSync(path)
  const start = bytes.length > 1 ? bytes.readUInt16BE(0) : 0
  if (start === 0xfffe) return bytes.toString('utf16le')
  return start === 0xfeff
    ? bytes
        .subarray(0, bytes.length - (bytes.length % 2))
        .swap16()
        .toString('utf16le')
    : bytes.toString('utf8')
}
