// What stands within `json!(…)`: data, whose values are expressions of Rust.

/** Functions that stand for objects and for `null` in what is then read as Rust. */
export const [jsonObject, jsonNull] = ['json_object_', 'json_null_']

const pairs: Record<string, string> = { '(': ')', '[': ']', '{': '}', '<': '>' }

/** The parts of a text between commas, or what stands on both sides of the first colon; comments are left out. */
function partsOf(text: string, at: ',' | ':'): string[] {
  const found = ['']
  const open: string[] = []
  for (let index = 0; index < text.length; index++) {
    const rest = text.slice(index, index + 2)
    const letter = text[index]!
    if (rest === '//' || rest === '/*') {
      const end = text.indexOf(rest === '//' ? '\n' : '*/', index)
      index = end < 0 ? text.length : end + (rest === '//' ? 0 : 1)
      continue
    }
    const quoted = letter === '"' ? /^"(?:[^"\\]|\\[\s\S])*"/.exec(text.slice(index)) : null
    const isPart = open.length === 0 && letter === at && (at === ',' || found.length === 1)
    const isPath = at === ':' && (rest === '::' || text[index - 1] === ':')
    if (isPart && !isPath) {
      found.push('')
      continue
    }
    found.push(found.pop() + (quoted?.[0] ?? letter))
    if (quoted) index += quoted[0].length - 1
    // `collect::<HashMap<_, _>>()`
    else if (letter === '<' ? text[index - 1] === ':' || open.at(-1) === '>' : letter in pairs)
      open.push(pairs[letter]!)
    else if (letter === open.at(-1)) open.pop()
  }
  return found
}

const filled = (parts: readonly string[]) => parts.map((one) => one.trim()).filter(Boolean)

/** `{ "name": user.name, "old": null }` as calls and lists that Rust knows. */
export function jsonAsRust(text: string): string {
  const whole = text.trim()
  const inside = whole.slice(1, -1)
  if (whole === 'null') return `${jsonNull}()`
  if (whole.startsWith('[') && whole.endsWith(']'))
    return `[${filled(partsOf(inside, ',')).map(jsonAsRust).join(', ')}]`
  if (!whole.startsWith('{') || !whole.endsWith('}')) return whole
  const entries = filled(partsOf(inside, ',')).map((one) => {
    const [key = '', value = ''] = partsOf(one, ':')
    return `(${key.trim()}, ${jsonAsRust(value)})`
  })
  return `${jsonObject}(${entries.join(', ')})`
}
