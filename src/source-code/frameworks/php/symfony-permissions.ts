// What somebody needs to get something, and whether that lets in who has not signed in: `ROLE_ADMIN`,
// `is_granted("ROLE_EDITOR") or object.isOpen()`.

/** Who gets it: signed-in users, everybody, or also some others, by what settings or classes of the program say. */
export type Access = 'signed in' | 'everybody' | 'some' | 'unknown'

const turned = {
  'signed in': 'everybody',
  everybody: 'signed in',
  some: 'some',
  unknown: 'unknown',
} as const satisfies Record<Access, Access>

/** One of these is enough. */
export function either(all: readonly Access[]): Access {
  if (all.includes('everybody')) return 'everybody'
  if (all.includes('unknown')) return 'unknown'
  return all.every((one) => one === 'signed in') ? 'signed in' : 'some'
}

/** All of these are needed. */
export const both = (demands: readonly Access[]): Access => turned[either(demands.map((one) => turned[one]))]

/** What stands in quotes or brackets is no operator. */
function withoutParts(text: string): string {
  let [depth, quote] = [0, '']
  return text.replace(/[\s\S]/g, (letter) => {
    if (quote) {
      if (letter === quote) quote = ''
      return ' '
    }
    if (/['"]/.test(letter)) quote = letter
    else if (/[([{]/.test(letter)) return depth++ === 0 ? letter : ' '
    else if (/[)\]}]/.test(letter)) return --depth === 0 ? letter : ' '
    return depth > 0 || quote ? ' ' : letter
  })
}

function partsOf(text: string, operator: RegExp): string[] {
  const flat = withoutParts(text)
  let start = 0
  const ends = Array.from(flat.matchAll(operator), (found) => [found.index, found.index + found[0].length])
  return [...ends, [text.length, text.length]].map(([end, next]) => {
    const part = text.slice(start, end)
    start = next!
    return part
  })
}

/** Who gets what an expression decides about. */
export function accessBy(said: string, granted: (attribute: string) => Access): Access {
  const text = said.trim()
  const again = (part: string) => accessBy(part, granted)
  if (/\?/.test(withoutParts(text))) return 'unknown'
  const choices = partsOf(text, /\bor\b|\|\|/g)
  if (choices.length > 1) return either(choices.map(again))
  const demands = partsOf(text, /\band\b|&&/g)
  if (demands.length > 1) return both(demands.map(again))
  const [, opposite] = /^(?:not\b|!(?!=))([\s\S]*)$/.exec(text) ?? []
  if (opposite !== undefined) return turned[again(opposite)]
  if (/^\(\s*\)$/.test(withoutParts(text))) return again(text.slice(1, -1))
  const [, , attribute] = /^is_granted\(\s*(['"])(.*?)\1/.exec(text) ?? []
  return attribute === undefined ? accessOfTest(text) : granted(attribute.replaceAll('\\\\', '\\'))
}

/** `'false' === 'true'`, where a parameter of the settings stood */
const compared = /^(['"])([^'"]*)\1\s*([!=])==?\s*(['"])([^'"]*)\4$/

function accessOfTest(text: string): Access {
  const [, , one, how, , other] = compared.exec(text) ?? []
  if (how) return (one === other) === (how === '=') ? 'everybody' : 'signed in'
  if (text === 'true' || /^is_anonymous\(/.test(text)) return 'everybody'
  if (text === 'false' || /^(?:is_(?:fully_)?authenticated|is_remember_me|has_role)\(/.test(text))
    return 'signed in'
  if (/\bin\s+role(?:_name)?s\b/.test(text)) return 'signed in'
  const plain = withoutParts(text)
  // `object.owner == user`, `user !== null`: guests have none.
  if (/(?<![.\w])user\b/.test(plain)) {
    const isNull = /\bnull\b/i.test(plain)
    return /!==?/.test(plain) === isNull ? 'signed in' : isNull ? 'everybody' : 'unknown'
  }
  // A function of the program's own
  return /^\w+\(/.test(text) ? 'unknown' : 'some'
}
