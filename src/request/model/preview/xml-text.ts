const named: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

function fromCodePoint(code: number): string {
  const isSurrogate = code >= 0xd800 && code <= 0xdfff
  if (!Number.isInteger(code) || code < 0 || code > 0x10ffff || isSurrogate) {
    throw new Error('Invalid XML character reference')
  }
  return String.fromCodePoint(code)
}

/** Fails for a reference that no document may hold without declaring it. */
export const decodeXmlEntities = (text: string): string =>
  text.replace(
    /&(?:#x([\dA-Fa-f]+)|#(\d+)|(\p{ID_Start}[\p{ID_Continue}.:-]*));/gu,
    (_, hexadecimal: string | undefined, decimal: string | undefined, name: string) => {
      if (hexadecimal) return fromCodePoint(Number.parseInt(hexadecimal, 16))
      if (decimal) return fromCodePoint(Number.parseInt(decimal, 10))
      if (Object.hasOwn(named, name)) return named[name]!
      throw new Error(`Unknown XML entity: &${name};`)
    },
  )

/** The name that starts here, and where it ends. */
export function readXmlName(text: string, start: number): { name: string; end: number } {
  const pattern = /[\p{ID_Start}_:][\p{ID_Continue}.:-]*/uy
  pattern.lastIndex = start
  const name = pattern.exec(text)?.[0]
  if (name === undefined) throw new Error('Malformed XML: invalid name')
  return { name, end: start + name.length }
}
