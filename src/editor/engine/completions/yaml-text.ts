import { isRecord } from '../../../base/record'

const readsAsOther =
  /^(?:null|~|true|false|[-+]?(?:\d[\d_]*(?:\.[\d_]*)?|\.[\d_]+)(?:e[-+]?\d+)?|[-+]?0x[\da-f_]+|[-+]?0o[0-7_]+|[-+]?0b[01_]+|[-+]?\.inf|\.nan|\d{4}-\d{2}-\d{2}(?:[t ].*)?)$/i

/** A value on one line of YAML; texts are quoted only where they would read as something else. */
export function yamlScalar(value: unknown): string {
  if (typeof value !== 'string') return JSON.stringify(value)
  const needsQuotes =
    value === '' ||
    readsAsOther.test(value) ||
    /[:#[\]{}&*!|>'"%@`,\r\n]|^\s|\s$|^[-?](?:\s|$)|^(?:---|\.\.\.)$/.test(value)
  return needsQuotes ? JSON.stringify(value) : value
}

/** A text and its closing quote, for behind the opening one. */
export const yamlQuoted = (value: string, quote: '"' | "'"): string =>
  quote === "'" ? `${value.replaceAll("'", "''")}'` : JSON.stringify(value).slice(1)

/** A value that needs quotes, in those that its document uses. */
export const inQuotes = (scalar: string, quote: '"' | "'"): string =>
  quote === "'" && /^"[^\\]*"$/.test(scalar) ? quote + yamlQuoted(JSON.parse(scalar), quote) : scalar

/** A value on one line, also between brackets. */
export function yamlFlow(value: unknown): string {
  if (typeof value !== 'object' || value === null) return yamlScalar(value)
  if (Array.isArray(value)) return `[${value.map(yamlFlow).join(', ')}]`
  const members = Object.entries(value).map(([key, member]) => `${yamlScalar(key)}: ${yamlFlow(member)}`)
  return members.length > 0 ? `{ ${members.join(', ')} }` : '{}'
}

const isFilled = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && Object.keys(value).length > 0

/** A value as block YAML, each line behind `indentation`; nothing for an empty list or object. */
export function yamlBlock(value: unknown, indentation: string): string {
  if (typeof value !== 'object' || value === null) return yamlScalar(value)
  const nested = (member: unknown, deeper: string) =>
    isFilled(member) ? yamlBlock(member, indentation + deeper) : undefined
  if (isRecord(value)) {
    return Object.entries(value)
      .map(([key, member]) => {
        const block = nested(member, '  ')
        return `${indentation}${yamlScalar(key)}:${block === undefined ? ` ${yamlScalar(member)}` : `\n${block}`}`
      })
      .join('\n')
  }
  return (value as unknown[])
    .map((item) => `${indentation}- ${nested(item, '  ')?.trimStart() ?? yamlScalar(item)}`)
    .join('\n')
}
