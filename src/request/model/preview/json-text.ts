/** Of a text that is known to be JSON; white space is between them. */
const tokens = /"[^"\\]*(?:\\.[^"\\]*)*"|[{}[\],:]|[^\s"{}[\],:]+/g

/** A number as it is written: JavaScript would round the long ones. */
export class WrittenNumber {
  constructor(readonly source: string) {}
}

const textOf = (token: string): string =>
  token.includes('\\') ? (JSON.parse(token) as string) : token.slice(1, -1)

/** The value of a JSON text, with its numbers as they are written. Fails as `JSON.parse` does. */
export function readJson(text: string): unknown {
  // Its messages are good, and what follows may trust the text.
  JSON.parse(text)
  let value: unknown
  const parents: (unknown[] | Record<string, unknown>)[] = []
  let name: string | undefined
  const add = (read: unknown) => {
    const parent = parents.at(-1)
    if (Array.isArray(parent)) parent.push(read)
    else if (parent) parent[name!] = read
    else value = read
    name = undefined
  }
  for (const [token] of text.matchAll(tokens)) {
    switch (token[0]) {
      case '{':
      case '[': {
        const container = token === '[' ? [] : (Object.create(null) as Record<string, unknown>)
        add(container)
        parents.push(container)
        break
      }
      case '}':
      case ']':
        parents.pop()
        break
      case ',':
      case ':':
        break
      case '"':
        if (name === undefined && parents.length > 0 && !Array.isArray(parents.at(-1))) name = textOf(token)
        else add(textOf(token))
        break
      case 't':
      case 'f':
      case 'n':
        add(JSON.parse(token))
        break
      default:
        add(new WrittenNumber(token))
    }
  }
  return value
}

/** Beyond this the lines would be longer than what stands in them. */
const deepest = 500

/** JSON in lines that a person can read, every number as it is written; other texts stay as they are. */
export function indentJson(text: string): string {
  try {
    JSON.parse(text)
  } catch {
    return text
  }
  let indented = ''
  let line = '\n'
  let isFirst = false
  for (const [token] of text.matchAll(tokens)) {
    switch (token) {
      case '{':
      case '[':
        indented += isFirst ? line + token : token
        line += '  '
        if (line.length > deepest * 2) return text
        break
      case '}':
      case ']':
        line = line.slice(0, -2)
        indented += isFirst ? token : line + token
        break
      case ',':
        indented += token + line
        break
      case ':':
        indented += ': '
        break
      default: {
        // "\u00e9" is a letter to a reader.
        const shown = token.includes('\\') ? JSON.stringify(JSON.parse(token)) : token
        indented += isFirst ? line + shown : shown
      }
    }
    isFirst = token === '{' || token === '['
  }
  return indented
}
