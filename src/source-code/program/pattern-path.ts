/** One thing of a regular expression: a group, a class, an escaped character or a plain one, and how often it comes. */
const things =
  /(\((?:\\.|\[(?:\\.|[^\]])*\]|\((?:\\.|\((?:\\.|[^()\\])*\)|[^()\\])*\)|[^()\\])*\)|\[(?:\\.|[^\]])*\]|\\?.)([*+?]\??|\{[\d,]+\})?/gs

/** What says no more than that something stands there. */
const isAnything = /^(?:\.|\[\^?(?:\\?[\w/.@%~-])+\]|\\[wS])[*+]\??$/

/** `(/.*)?` and `.*` after a word: the address holds without them, too. */
const mayFollow = /(?:\((?:\?:)?\\\/\.\*\)\?|(?<=\w)\.\*)$/

/**
 * The path that a regular expression describes, with variables that are called as the code asks for them:
 * `/^\/files\/(\d+)$/` is `/files/:0(\d+)`. Undefined where it is more than one path.
 */
export function pathOfPattern(source: string): string | undefined {
  const whole = /^\/\^?(.*?)(?:\\\/\?)?\$?\/\w*$/s.exec(source)?.[1]
  if (!whole?.startsWith('\\/')) return undefined
  let count = 0
  const path = (pattern: string): string | undefined => {
    let written = ''
    for (const [, thing = '', often = ''] of pattern.matchAll(things)) {
      const inner = thing.startsWith('(') ? thing.slice(1, -1) : undefined
      if (thing === '|' || /^\?<?[=!]/.test(inner ?? '')) return undefined
      if (inner?.startsWith('?:')) {
        const part = path(inner.slice(2))
        if (part === undefined || !/^\??$/.test(often)) return undefined
        written += often ? `{${part}}` : part
      } else if (inner !== undefined) {
        const [, name, rule = ''] = /^(?:\?<(\w+)>)?(.*)$/s.exec(inner)!
        const condition = isAnything.test(rule) || /\(/.test(rule) ? '' : rule.replaceAll('\\/', '/')
        written += `:${name ?? count}(${condition})${often === '?' ? '?' : ''}`
        count += (name ? 0 : 1) + (rule.match(/(?<!\\)\((?!\?)/g)?.length ?? 0)
      } else if (often || /^(?:\[.*|\\\w)$/s.test(thing)) {
        if (often === '?') return undefined
        // `[a-z][a-z0-9]+` is one thing.
        if (!written.endsWith('*')) written += '*'
      } else written += thing.replace('\\', '')
    }
    return written
  }
  return path(whole.replace(mayFollow, ''))
}
