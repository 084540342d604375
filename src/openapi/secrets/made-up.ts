import { disorder } from '../../base/disorder'
import { isPlainWord } from '../../base/plain-word'
import { spokenName } from '../../base/secret-name'
import type { StandIn } from './stand-in'

/** Also the name of a commit, of an advisory or of a constant, and all letters there are: nobody hides those. */
const identifier =
  /^(?:GHSA(?:-\w{4}){3}|[\da-f]{8}-?(?:[\da-f]{4}-){3}[\da-f]{12}|[\da-f]{12}4[\da-f]{3}[89ab][\da-f]{15}|[\da-f]{6,15}|[\da-f]{40}|(?:0x)?0123456789abcdef\w*|\w*abcdefghijklm\w*|sha\d+-.*)$/i
/** "WP_XMLRPC_USER", "log4j-to-slf4j" */
const joinedWords =
  /^(?:[A-Z]+(?:_[A-Z\d]+)+=?|\d?[a-z]{2,}\d{0,2}[a-z]{0,2}(?:[-_]\d?[a-z]{2,}\d{0,2}[a-z]{0,2})+)$/
/** A checksum tells what a file is, and an id one thing from others. */
const beforeOpen = [
  /(?:sha\d{0,3}|md5|\b[hz][1h]|digest|integrity|checksum|hash|base64,|[@#]|constraint|index|:\/\/[\w.-]+|\bexample(?: \w+)?)\\?["'`]?[\s:=(-]{0,3}\\?["'`]?$/i,
  /(?:\b[Uu]?|_|[a-z](?=I))[Ii][Dd]s?\\?["'`]?[\s:=>(-]{0,9}\\?["'`]?$/,
]

/** Letters and digits in an order that no person would choose, nor a program that names things. */
export const isRandom = (value: string): boolean =>
  /(?:[a-z\d][^a-z\d]*){8}/i.test(value) &&
  !isPlainWord(value) &&
  !identifier.test(value) &&
  !joinedWords.test(value) &&
  disorder(value) > 0.43

/** What databases and services call their records looks as random as a key: "cus_N7fK2abcDEF12x", "sg-0a1b2c3d4e5f60718" */
const rowId =
  /^(?:[\da-f]{24}|[a-z-]{1,20}-[\da-f]{17}|0[0-7][\dA-HJKMNP-TV-Z]{24}|(?!(?:api|key|pat|pk|pw|rk|sk|tok)_)[a-z]{2,5}_[a-z\d]{8,})$/i

/** "Sommer2024!": what forms ask of a password, and little else looks like. */
const password = /^(?=.*[a-z]{3})(?=.*\d\d)[A-Za-z\d._-]*[a-z\d][!$%&^][A-Za-z\d]*$/

/** Whether somebody has made it up to let others in by it. */
export const isKey = (value: string): boolean =>
  (isRandom(value) && !rowId.test(value)) || password.test(value)

/** These tell one thing from others, and let nobody in. */
const identifies = /(?:^| )(?:cursor|etag|hash|id|number|ref|slug|uuid|version)s?$/

/** The same for a value that has a name. */
export const isNamedKey = (name: string, value: string): boolean =>
  !identifies.test(spokenName(name)) && isKey(value)

/** What stands before a bracket is called: `getSysMcpByID(id)` */
const candidates =
  /(?<![\w+/.$%^-])(?:[A-Za-z\d][\w+/~-]{10,118}\w={0,2}|[A-Za-z\d][\w.-]{6,30}[!$%&^]\w{0,9})(?![\w+/=%.({-])/g

const tellsThings = (before: string): boolean => beforeOpen.some((form) => form.test(before))

/** Without what nobody could have remembered, or a form has asked for: a key, whatever stands around it. */
export const withoutKeys = (text: string, standIn: StandIn): string =>
  text.replace(candidates, (value, at: number) =>
    isKey(value) && !tellsThings(text.slice(Math.max(0, at - 30), at)) ? standIn(value) : value,
  )

export function keysIn(text: string): string[] {
  const found: string[] = []
  withoutKeys(text, (key) => {
    found.push(key)
    return key
  })
  return found
}
