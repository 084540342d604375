import { displayValue } from '../display-value'

export const singleLine = (text: string): string => text.replace(/[\r\n]+/g, ' ')

/** Text that means nothing to Markdown. */
export const escaped = (text: string): string => singleLine(text).replace(/[\\`*_[\]{}()#+|<>]/g, '\\$&')

/** More backticks than stand in a row anywhere in the text. */
function fenceFor(text: string, fewest: number): string {
  const runs = text.match(/`+/g) ?? []
  return '`'.repeat(runs.reduce((most, run) => Math.max(most, run.length + 1), fewest))
}

export function codeSpan(text: string): string {
  const fence = fenceFor(text, 1)
  return `${fence} ${singleLine(text)} ${fence}`
}

export function fenced(text: string, language: string): string {
  const fence = fenceFor(text, 3)
  return `${fence}${language.replace(/[^\w-]/g, '')}\n${text}\n${fence}`
}

export const fencedJson = (value: unknown): string => fenced(displayValue(value), 'json')
