import { readNotation } from './notation'
import { closingEnd } from './read-flow'

/** Below another entry than before, comments and blanks that are indented deeper could become part of its text. */
export const withoutDeepLines = (gap: string, indent: string): string =>
  gap.replace(/\n[ \t]+(?=\r?\n)/g, '\n').replace(/\n[ \t]+#/g, `\n${indent}#`)

/** A "|+" or ">+" text at the end, which takes all blank lines that follow for its own. */
const openEnd =
  /(?:^|\n)( *)\S.*[|>](?:\d?\+|\+\d)(?:[ \t]+#.*)?[ \t]*\r?(?:\n(?:\1 [^\n]*|(?!\1 )[ \t\r]*))*$/

/** What may follow the block without becoming part of its last text. */
export const belowBlock = (block: string, gap: string): string =>
  /^\r?\n[ \t]*\r?\n/.test(gap) && openEnd.test(block) ? gap.replace(/^(\r?\n)(?:[ \t]*\r?\n)+/, '$1') : gap

/** Comments that a blank line sets apart from the entry below them: when that one goes, they stay. */
export function detachedComments(gap: string): string {
  const lines = gap.split('\n')
  const blank = lines.findLastIndex((line, index) => index < lines.length - 1 && line.trim() === '')
  const above = lines.slice(0, Math.max(blank, 0))
  return above.some((line) => line.includes('#')) ? `${above.join('\n')}\n` : ''
}

/** The comment on the line where a value begins, with the blanks before it. */
export function firstComment(source: string): string {
  const begin = source.search(/[^ \t]|$/)
  const from = /["'[{]/.test(source.charAt(begin)) ? closingEnd(source, begin) : 0
  const line = /^[^\r\n]*/.exec(source.slice(from))![0]
  const mark = line.search(/[ \t]#/)
  return mark === -1 ? '' : line.slice(line.slice(0, mark + 1).trimEnd().length)
}

/** All comments of a text, each one once. */
export const commentsIn = (text: string): Set<string> =>
  new Set(
    readNotation(text).json ? [] : (text.match(/(?<!\S)#.*/g) ?? []).map((comment) => comment.trimEnd()),
  )

/** Comments of earlier texts that the present one lacks. */
export function lostComments(now: string, ...earlier: string[]): string[] {
  const kept = commentsIn(now)
  return [...new Set(earlier.flatMap((text) => [...commentsIn(text)]))].filter(
    (comment) => !kept.has(comment),
  )
}
