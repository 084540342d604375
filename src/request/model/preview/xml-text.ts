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
    /&(?:#x([^;&\s]*)|#([^;&\s]*)|([a-z][\w.:-]*));/gi,
    (whole, hexadecimal: string | undefined, decimal: string | undefined, name: string | undefined) => {
      if (whole.startsWith('&#X')) return whole
      if (name !== undefined) {
        if (Object.hasOwn(named, name)) return named[name]!
        throw new Error(`Unknown XML entity: &${name};`)
      }
      const digits = hexadecimal ?? decimal!
      const isNumber = hexadecimal === undefined ? /^\d+$/.test(digits) : /^[\da-f]+$/i.test(digits)
      if (!isNumber) throw new Error(`Malformed XML entity: ${whole}`)
      return fromCodePoint(Number.parseInt(digits, hexadecimal === undefined ? 10 : 16))
    },
  )

/** The name that starts here, and where it ends. */
export function readXmlName(text: string, start: number): { name: string; end: number } {
  const pattern = /[a-z_:][\w.:-]*/iy
  pattern.lastIndex = start
  const name = pattern.exec(text)?.[0]
  if (name === undefined) throw new Error('Malformed XML: invalid name')
  return { name, end: start + name.length }
}
