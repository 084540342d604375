export type Translate = (english: string) => string

export const singleLine = (text: string): string => text.replace(/[\r\n]/g, ' ')

/** A fence longer than any that the text itself holds. */
export function fenced(text: string, language: string): string {
  const longest = Math.max(2, ...Array.from(text.matchAll(/`+/g), ([run]) => run.length))
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language.replace(/[^\w-]/g, '')}\n${text}\n${fence}`
}

/** A text as it is, anything else as JSON. */
export const shownValue = (value: unknown): string =>
  typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? '')

export const fencedJson = (value: unknown): string => fenced(shownValue(value), 'json')
