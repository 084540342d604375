interface RealAddress {
  /** With the places of the template in it. */
  url: string
  /** What stood in them. */
  values: Record<string, string>
}

/**
 * An address of an operation as people copy it, "/images/AbC123", as a request has it: the places of its path and what
 * belongs there. Undefined where the address has nothing in them, or leads elsewhere.
 */
export function realAddress(url: string, template: string): RealAddress | undefined {
  const [, path = '', rest = ''] = /^([^?#]*)(.*)$/s.exec(url)!
  const wanted = template.split('/')
  const segments = path.split('/')
  const start = segments.length - wanted.length
  if (start < 0) return undefined
  const values: Record<string, string> = {}
  for (const [place, pattern] of wanted.entries()) {
    const segment = segments[start + place]!
    // The first of them is empty, and stands for all that comes before the path.
    if (place === 0 || decoded(segment) === decoded(pattern)) continue
    const names: string[] = []
    const form = pattern
      .split(/(\{[^{}]+\})/)
      .map((part, index) => {
        if (index % 2 === 0) return escaped(part)
        names.push(part.slice(1, -1))
        return '(.+?)'
      })
      .join('')
    const found = new RegExp(`^${form}$`, 's').exec(segment)
    if (!found || names.length === 0) return undefined
    for (const [index, name] of names.entries()) values[name] = decoded(found[index + 1]!)
  }
  if (Object.keys(values).length === 0) return undefined
  return { url: [...segments.slice(0, start + 1), ...wanted.slice(1)].join('/') + rest, values }
}

const escaped = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** What is sent as a value is encoded then. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
