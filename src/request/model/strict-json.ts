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

/** JSON with comments and a comma too many, as people type it and other clients take it, without them. */
export function strictJson(text: string): string {
  if (isOpenJson(text)) return text
  const plain = text.replace(comments, keepStrings).replace(lastCommas, keepStrings)
  return isOpenJson(plain) ? plain : text
}
