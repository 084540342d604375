/** What is defined when a program is built to be released; all other names stand for special builds. */
const isDefined = (name: string) => /^(?:NET(?!FRAMEWORK|STANDARD|4)\w*|RELEASE|TRACE|true)$/.test(name)

/** @param own what the file itself defines: `#define TRIAL` */
const holds = (condition: string, own: ReadonlySet<string>): boolean =>
  condition.split('||').some((either) =>
    either.split('&&').every((one) => {
      const [, not, name = ''] = /(!?)\s*(\w+)/.exec(one) ?? []
      return (own.has(name) || isDefined(name)) !== (not === '!')
    }),
  )

/**
 * The text that is compiled, each letter in its place: `#if` may stand in the middle of an expression, where no grammar
 * expects it.
 */
export function withoutDirectives(text: string): string {
  if (!/^[ \t]*#/m.test(text)) return text
  const own = new Set<string>()
  const open: { isTaken: boolean; isOver: boolean }[] = []
  const lines = text.split('\n').map((line) => {
    const nothing = ' '.repeat(line.length)
    const [directive, word, condition = ''] = /^\s*#\s*(\w+)\s*([^/]*)/.exec(line) ?? []
    if (directive === undefined) return open.every(({ isTaken }) => isTaken) ? line : nothing
    const inner = open.at(-1)
    if (word === 'if') {
      const isTaken = holds(condition, own)
      open.push({ isTaken, isOver: isTaken })
    } else if (inner && (word === 'elif' || word === 'else')) {
      inner.isTaken = !inner.isOver && (word === 'else' || holds(condition, own))
      inner.isOver ||= inner.isTaken
    } else if (word === 'endif') open.pop()
    else if (word === 'define') own.add(condition.trim())
    return nothing
  })
  return lines.join('\n')
}
