// {{name}} stands in a text for a value that is known later. Everybody who finds, fills or writes one asks here, so that
// it means the same in a request, a scenario and an import.

/**
 * Any letters and blanks, but no quote and no line break: JSON has the same names in its text as in its values. The
 * first group is the name, with the blanks around it.
 */
export const namePattern = String.raw`\{\{(?=\s*[^\s{}"\\])([^{}"\\\r\n]+)\}\}`

const nameInBraces = new RegExp(namePattern, 'g')

export interface NameInBraces {
  name: string
  /** Offsets in the text, braces included. */
  from: number
  to: number
}

export const inBraces = (name: string): string => `{{${name}}}`

export function findBraces(text: string): NameInBraces[] {
  if (!text.includes('{{')) return []
  return Array.from(text.matchAll(nameInBraces), ({ 0: written, 1: name, index }) => ({
    name: name!.trim(),
    from: index,
    to: index + written.length,
  }))
}

export const hasBraces = (text: string): boolean => findBraces(text).length > 0

/** Each once, in order. */
export const namesInBraces = (text: string): string[] => [
  ...new Set(findBraces(text).map(({ name }) => name)),
]

/** The name in a text that holds nothing else. */
export function onlyNameInBraces(text: string): string | undefined {
  const [found, ...others] = findBraces(text.trim())
  return found?.from === 0 && found.to === text.trim().length && others.length === 0 ? found.name : undefined
}

export type ValueFor = (name: string) => string | undefined

/** The text with the value of each name in its place; a name without one stays as it is written. */
export const fillBraces = (text: string, valueFor: ValueFor): string =>
  text.includes('{{')
    ? text.replace(nameInBraces, (written, name: string) => valueFor(name.trim()) ?? written)
    : text

/** Changes what stands between the names, and leaves them alone. */
export function changeOutsideBraces(text: string, change: (piece: string) => string): string {
  let end = 0
  const pieces = findBraces(text).map(({ from, to }) => {
    const piece = change(text.slice(end, from)) + text.slice(from, to)
    end = to
    return piece
  })
  return pieces.join('') + change(text.slice(end))
}

/** Names that stand for each other could make a text of any length out of a few lines. */
const longestValue = 8 * 1024 * 1024

/** Values that may hold names themselves, with those filled in. Fails for a name that leads back to itself. */
export function nestedValues(valueFor: ValueFor): ValueFor {
  const known = new Map<string, string>()
  const follow = (name: string, way: readonly string[]): string | undefined => {
    const value = known.get(name) ?? valueFor(name)
    if (!value || known.has(name) || !hasBraces(value)) return value
    const further = [...way, name]
    if (way.includes(name)) {
      const circle = further.slice(way.indexOf(name)).map(inBraces).join(' → ')
      throw new Error(`The variable ${name} leads back to itself: ${circle}.`)
    }
    const filled = fillBraces(value, (inner) => follow(inner, further))
    if (filled.length > longestValue) throw new Error(`The value of the variable ${name} is too long.`)
    known.set(name, filled)
    return filled
  }
  return (name) => follow(name, [])
}
