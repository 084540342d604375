type Segment = { key: string } | { index: string } | { filter: { path: Segment[]; value: unknown } }

const pieces =
  /\.?\[\s*(\d+)\s*\]|\.?\[\s*\?\s*\(?\s*@((?:\.[^\s.[\]=()]+|\[\d+\])*)\s*={2,3}\s*("(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|-?\d[\d.eE+-]*|true|false|null)\s*\)?\s*\]|\.?([^.[\]]+)/gy

/**
 * Reads `$.data.items[0].id` and `$.items[?(@.name == "Rex")].id`. Fails for what else JSONPath has: taken for an absent
 * value, it would let a wrong answer pass.
 */
function segmentsOf(path: string): Segment[] {
  const text = path.trim().replace(/^\$(\.$)?/, '')
  const found = Array.from(text.matchAll(pieces))
  const isWhole = found.map(([piece]) => piece).join('') === text
  if (!isWhole || found.some(([, , , , key]) => key === '*')) {
    throw new Error(`${path} can't be read: only names, [n] and [?(@.name == value)] may follow "$".`)
  }
  return found.map(([, index, inner, literal, key]) => {
    if (key !== undefined) return { key }
    if (index !== undefined) return { index }
    return { filter: { path: segmentsOf(inner!), value: literalValue(literal!) } }
  })
}

const literalValue = (literal: string): unknown =>
  literal.startsWith("'") ? literal.slice(1, -1).replace(/\\(.)/g, '$1') : (JSON.parse(literal) as unknown)

/** What lies at the path; undefined where nothing does. */
export const valueAtJsonPath = (root: unknown, path: string): unknown => follow(root, segmentsOf(path))

function follow(root: unknown, segments: readonly Segment[]): unknown {
  let value = root
  for (let at = 0; at < segments.length; at++) {
    const segment = segments[at]!
    if ('key' in segment) value = own(value, segment.key)
    else if ('index' in segment) value = own(value, segment.index)
    else {
      const { path, value: wanted } = segment.filter
      const fitting = Array.isArray(value) ? value.filter((item) => follow(item, path) === wanted) : []
      // [?(…)][1] is the second that fits; without a number it is the first.
      const next = segments[at + 1]
      const isCounted = next !== undefined && 'index' in next
      value = own(fitting, isCounted ? next.index : '0')
      if (isCounted) at++
    }
  }
  return value
}

/** A list has its positions and its length. */
const own = (value: unknown, key: string): unknown =>
  typeof value === 'object' && value !== null && Object.hasOwn(value, key)
    ? (value as Record<string, unknown>)[key]
    : undefined
