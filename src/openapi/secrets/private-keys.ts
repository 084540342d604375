import type { StandIn } from './stand-in'

const begin = /-----BEGIN [A-Z ]{0,40}PRIVATE KEY(?: BLOCK)?-----/g
const end = /-{5,9}END [A-Z ]{0,40}KEY(?: BLOCK)?-----/y
const line = /(?:(?!\\[rn]|-----)[^\n])*/y
const lineBreak = /\n|\\[rn]/y

/** Quotes, signs of a comment or of a list, and what joins texts may stand around it. */
const ofKey = /^[^\w+/=]*[\w+/=]{16,}[^\w(]*$|[\w+/=]{40,}/
const isCode = /[({$]|\s=\s/
const mostOthers = 4

/** Private keys, whole or as much as is left of one: also within programs, comments and changes. */
export function withoutPrivateKeys(text: string, standIn: StandIn): string {
  let open = ''
  let from = 0
  for (const { index, 0: head } of text.matchAll(begin)) {
    const to = index < from ? 0 : endOfKey(text, index + head.length)
    if (!to) continue
    open += text.slice(from, index) + standIn(text.slice(index, to))
    from = to
  }
  return open + text.slice(from)
}

/** Nothing for a program that only looks for one. */
function endOfKey(text: string, start: number): number {
  let last = 0
  for (let at = start, others = 0; others <= mostOthers; at = lineBreak.lastIndex) {
    line.lastIndex = at
    const [content] = line.exec(text)!
    at += content.length
    if (ofKey.test(content)) {
      last = at
      others = 0
    } else if (/\w/.test(content)) others++
    end.lastIndex = at
    if (end.test(text)) return last || !isCode.test(text.slice(start, at)) ? end.lastIndex : 0
    lineBreak.lastIndex = at
    if (!lineBreak.test(text)) break
  }
  return last
}
