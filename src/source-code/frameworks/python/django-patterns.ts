/** So many addresses one pattern may stand for. */
const mostWays = 8

/** One thing of a pattern: an escaped character, a class, or a plain character. */
const thing = /\\[\s\S]|\[\]?(?:\\[\s\S]|[^\]\\])*\]|[\s\S]/y

/** Where the group ends that begins here. */
function endOf(pattern: string, start: number): number {
  let depth = 0
  for (thing.lastIndex = start; thing.lastIndex < pattern.length; ) {
    const at = thing.lastIndex
    const [one] = thing.exec(pattern)!
    if (one === '(') depth++
    if (one === ')' && --depth === 0) return at
  }
  return pattern.length
}

/** What stands between the bars that belong to no group within. */
function waysOf(pattern: string): string[] {
  const ways = ['']
  for (let at = 0; at < pattern.length; at++) {
    const end = pattern[at] === '(' ? endOf(pattern, at) : at
    if (pattern[at] === '|') ways.push('')
    else ways[ways.length - 1] += pattern.slice(at, end + 1)
    at = end
  }
  return ways
}

const isPlain = /^[\w./-]*$/
const isNumber = /^\(?(?:\\d|\[0-9\])/

/**
 * The addresses that a regular expression means, with variables as `path()` writes them: `^users/(?P<id>\d+)/?$` is
 * `users/<int:id>/`. What may be left out and has no name is left out.
 */
export function pathsOfPattern(pattern: string): string[] {
  let found = ['']
  let count = 0
  const add = (...ends: string[]) => {
    const ways = found.length * ends.length > mostWays ? ends.slice(0, 1) : ends
    found = found.flatMap((start) => ways.map((end) => start + end))
  }
  const variable = (rule: string, name?: string) =>
    `<${isNumber.test(rule) ? 'int:' : ''}${name ?? `part${count++ || ''}`}>`
  for (let at = 0; at < pattern.length; at++) {
    const one = pattern[at]!
    const next = pattern[at + 1] ?? ''
    if (one === '(') {
      const end = endOf(pattern, at)
      const inner = pattern.slice(at + 1, end)
      const isOptional = /^[?*]/.test(pattern.slice(end + 1))
      const [, name, named = ''] = /^\?P<(\w+)>(.*)$/s.exec(inner) ?? []
      at = end
      if (/^\?<?[=!]/.test(inner)) continue
      if (name) {
        const said = named.replace(/^\((.*)\)$/s, '$1')
        const whole = said && isPlain.test(said) ? said : variable(named, name)
        add(...(isOptional ? ['', whole] : [whole]))
      } else if (isOptional) {
        // `(?:(?P<page>\d+)/)?`: the address has that variable, or it has not.
        if (inner.includes('?P<')) add('', ...pathsOfPattern(inner.replace(/^\?:/, '')))
      } else if (inner.startsWith('?:')) add(...waysOf(inner.slice(2)).flatMap(pathsOfPattern))
      else add(isPlain.test(inner) ? inner : variable(inner))
    } else if (one === '[' || (one === '\\' && /[dwsS]/.test(next)) || (one === '.' && /[+*]/.test(next))) {
      const end = one === '[' ? pattern.indexOf(']', at + 2) : one === '.' ? at : at + 1
      add(variable(pattern.slice(at, end + 1)))
      at = end < 0 ? pattern.length : end
    } else if (one === '\\') {
      if (!/[bBAZ]/.test(next)) add(next)
      at++
    } else if (!/[\^$?*+]/.test(one)) add(one)
  }
  return found
}
