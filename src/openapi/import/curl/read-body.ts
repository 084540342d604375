/*
 * Turns the data, form and upload arguments of a curl command into a request body, or undefined
 * where there is none. The data and form readers pick their own options out of the full list, and
 * the caller decides which body wins when several are given. No file is opened: one that makes up
 * the whole body is kept as a path, and one mixed into text becomes a variable in braces.
 */
import { inBraces } from '../../../base/names-in-braces'
import { formType } from '../form-in-text'
import type { SourceBody, SourceFormField } from '../source-api'
import type { Argument } from './options'
import type { ShellCommand } from './read-shell'

export const fileName = (path = ''): string => /[^\\/]*$/.exec(path)![0]

/** Of a whole file nobody says what it is. */
export const readUpload = (path: string | undefined, { input }: ShellCommand): SourceBody | undefined =>
  path === undefined
    ? undefined
    : /^[-.]$/.test(path) && input !== undefined
      ? { kind: 'text', text: input }
      : { kind: 'file', path }

/** All pieces of data make one body. */
export function readData(given: readonly Argument[], { input }: ShellCommand): SourceBody | undefined {
  const pieces = given.filter(({ option }) => isData(option))
  const isJson = pieces.some(({ option }) => option === 'json')
  const mediaType = isJson ? 'application/json' : formType
  const [only] = pieces
  const path = pieces.length === 1 ? fileIn(only!) : undefined
  // An encoded file can't stay a file, because its text has to pass through encodePair. A "-"
  // means the input, which becomes text if it is known and otherwise stays a path.
  if (path !== undefined && only!.option !== 'encoded' && !(path === '-' && input !== undefined)) {
    return { kind: 'file', mediaType, path }
  }
  const texts = pieces.map((piece) => {
    const { option, value = '' } = piece
    const path = fileIn(piece)
    const text = path === '-' && input !== undefined ? input : path && contentOf(path)
    // Applies only to file or piped text under plain data: "a=1", a line break and "b=2" become
    // "a=1b=2". Typed values, binary and json keep their breaks.
    if (option === 'data' && text !== undefined) {
      // Without line breaks. JSON means the same with them, and can be read.
      return /^\s*[[{]/.test(text) ? text.trimEnd() : text.replace(/[\r\n]/g, '')
    }
    if (option !== 'encoded') return text ?? value
    // The "=" is added even without a name, so that one inside the text doesn't end a name: "@-"
    // fed with "a=b" becomes "=a=b" and then "a%3Db".
    return text === undefined
      ? encodePair(value)
      : encodePair(`${value.slice(0, value.indexOf('@'))}=${text}`)
  })
  return texts.length > 0 ? { kind: 'text', mediaType, text: texts.join(isJson ? '' : '&') } : undefined
}

/** Nobody knows here what the file holds. As a variable it waits for somebody who does. */
const contentOf = (path: string): string => inBraces(path.replace(/[^\w.-]+/g, '-'))

const isData = (option: Argument['option']): boolean =>
  ['data', 'binary', 'raw', 'encoded', 'json'].includes(option)

/** "@path", of an encoded piece also "name@path". */
const fileIn = ({ option, value = '' }: Argument): string | undefined =>
  option === 'raw' ? undefined : (option === 'encoded' ? /^[^=@]*@(.+)$/s : /^@(.+)$/s).exec(value)?.[1]

/** "name=text", "=text" or "text". */
export function encodePair(text: string): string {
  const [, name = '', value = ''] = /^(?:([^=]*)=)?([\s\S]*)$/.exec(text)!
  // Encoding also hits the braces of variables. They are put back where the name has only word
  // characters, dots and hyphens. The part before "=" goes out as typed.
  return (name && `${name}=`) + encodeURIComponent(value).replace(/%7B%7B([\w.-]+)%7D%7D/g, '{{$1}}')
}

export function readForm(given: readonly Argument[]): SourceBody | undefined {
  const fields = given.flatMap(({ option, value }): SourceFormField[] => {
    if (option !== 'form' && option !== 'formText') return []
    const [, name = '', content = ''] = /^([^=]*)=([\s\S]*)$/.exec(value) ?? []
    if (option === 'formText') return [{ name, value: content }]
    return [{ name, ...readPart(content) }]
  })
  return fields.length > 0 ? { kind: 'form', mediaType: 'multipart/form-data', fields } : undefined
}

/**
 * The plain branch may match nothing, so partStart fits any text, which the assertion in readPart
 * relies on.
 */
const word = String.raw`\s*(?:"(?<quoted>(?:[^"\\]|\\[\s\S])*)"|(?<plain>[^;]*))`
const partStart = new RegExp(`^(?<sign>[@<]?)${word}`)
const partName = new RegExp(`;\\s*filename=${word}`, 'i')

const textOfWord = ({ groups: { quoted, plain = '' } = {} }: RegExpExecArray): string =>
  quoted?.replace(/\\(["\\])/g, '$1') ?? plain.trim()

/** A text, "@path" for a file or "<path" for the text in it, and what follows: ";type=text/csv;filename=a.csv". */
function readPart(content: string): Omit<SourceFormField, 'name'> {
  const start = partStart.exec(content)!
  // Attributes are searched only behind the first word, so a ";type=" inside quotes stays text. Of
  // "two; words" only "two" is kept.
  const said = content.slice(start[0].length)
  const mediaType = /;\s*type=([^;]*(?:;\s*charset=[^;]*)?)/i.exec(said)?.[1]
  const name = partName.exec(said)
  const more = { ...(mediaType && { mediaType }), ...(name && { fileName: textOfWord(name) }) }
  const text = textOfWord(start)
  switch (start.groups!.sign) {
    case '@':
      return { value: '', isFile: true, ...more }
    case '<':
      return { value: contentOf(text), ...more }
    default:
      return { value: text, ...more }
  }
}
