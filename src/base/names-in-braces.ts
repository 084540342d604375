import { mapTexts } from './map-texts'

// {{name}} stands in a text for a value that is known later. Everybody who finds, fills or writes one asks here, so that
// it means the same in a request, a scenario and an import.

/**
 * Any letters and blanks, but no quote and no line break: JSON has the same names in its text as in its values. For
 * patterns that look for something else as well.
 */
export const namePattern = String.raw`\{\{(?=\s*[^\s{}"\\])[^{}"\\\r\n]+\}\}`

const names = new RegExp(namePattern, 'g')

/** The name between braces; the blanks around it don't count. */
const nameIn = (written: string): string => written.slice(2, -2).trim()

export const inBraces = (name: string): string => `{{${name.replace(/[{}"\\\r\n]/g, '')}}}`

export interface NameInBraces {
  name: string
  /** Offsets in the text, braces included. */
  from: number
  to: number
}

export const findBraces = (text: string): NameInBraces[] =>
  Array.from(text.matchAll(names), ({ 0: written, index }) => ({
    name: nameIn(written),
    from: index,
    to: index + written.length,
  }))

export const hasBraces = (text: string): boolean => text.search(names) >= 0

/** What was meant as a name, and lacks one of the braces at its end, or both where its text or line ends. */
export const halfBraces = (text: string): string | undefined =>
  /(?<!\{)\{\{(?:[^{}"\\\r\n]+\}(?!\})|[\w$.-]+(?=["\r\n]|$))/.exec(text)?.[0]

/** Whether it makes up its value each time, as {{$guid}} does. */
export const isGenerated = (name: string): boolean => name.startsWith('$')

/** Each once, in order. */
export const namesInBraces = (text: string): string[] => [
  ...new Set(findBraces(text).map(({ name }) => name)),
]

/** The name in a text that holds nothing else. */
export function onlyNameInBraces(text: string): string | undefined {
  const trimmed = text.trim()
  const [found] = findBraces(trimmed)
  return found?.from === 0 && found.to === trimmed.length ? found.name : undefined
}

export type ValueFor = (name: string) => string | undefined

/** The same for those who also want to know how the name was written, braces and blanks included. */
type Replacement = (name: string, written: string) => string | undefined

/** The text with the value of each name in its place; a name without one stays as it is written. */
export const fillBraces = (text: string, valueFor: Replacement): string =>
  text.replace(names, (written) => valueFor(nameIn(written), written) ?? written)

/** A copy of a value with the same done to every text in it, but for the names of members. */
export const fillTexts = (value: unknown, valueFor: ValueFor): unknown =>
  mapTexts(value, (text) => fillBraces(text, valueFor))

const partsOfJson = new RegExp(String.raw`"|\n|\\.|${namePattern}`, 'g')

/** The same in JSON, where a name stands for a piece of a text or, without quotes, for a value of any kind. */
export function fillJsonBraces(json: string, piece: Replacement, value: Replacement): string {
  if (!json.includes('{{')) return json
  let isInText = false
  return json.replace(partsOfJson, (part) => {
    if (part.startsWith('{')) return (isInText ? piece : value)(nameIn(part), part) ?? part
    // No text goes over the end of a line: one that was never closed spoils no more than its own.
    if (part === '"') isInText = !isInText
    else if (part === '\n') isInText = false
    return part
  })
}

/** Names that stand for each other could make a text of any length out of a few lines. */
const longestValue = 8 * 1024 * 1024

/**
 * Values that may hold names themselves, with those filled in. Fails for a name that leads back to itself.
 *
 * @param isWritten whether somebody has written the value of a name: what a server has answered means what it says
 */
export function nestedValues(valueFor: ValueFor, isWritten = (_name: string) => true): ValueFor {
  const known = new Map<string, string>()
  const follow = (name: string, way: readonly string[]): string | undefined => {
    const value = known.get(name) ?? valueFor(name)
    if (!value || known.has(name) || !hasBraces(value) || !isWritten(name)) return value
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
