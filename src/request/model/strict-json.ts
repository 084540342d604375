import { fillJsonBraces } from '../../base/names-in-braces'
import { tryJson } from '../../base/try-json'

/** Whether it is JSON once its variables have values. */
export const isOpenJson = (text: string): boolean =>
  tryJson(
    fillJsonBraces(
      text,
      () => '',
      () => '0',
    ),
  ) !== undefined

const string = String.raw`("(?:[^"\\\r\n]|\\.)*")`
const comments = new RegExp(String.raw`${string}|\/\/[^\r\n]*|\/\*[\s\S]*?\*\/`, 'g')
const lastCommas = new RegExp(String.raw`${string}|,(?=\s*[}\]])`, 'g')
const keepStrings = (_: string, written?: string) => written ?? ''
const withoutLastCommas = (text: string): string => text.replace(lastCommas, keepStrings)

/** JSON with comments, as people type it and other clients take it, without them. Commas too many are its server's to judge. */
export function withoutComments(text: string): string {
  if (isOpenJson(text)) return text
  const plain = text.replace(comments, keepStrings)
  return isOpenJson(withoutLastCommas(plain)) ? plain : text
}

/** The same for what we read ourselves, which has no comma too many either. */
export function strictJson(text: string): string {
  const plain = withoutLastCommas(withoutComments(text))
  return isOpenJson(plain) ? plain : text
}
