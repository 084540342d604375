import { quoteLargeIntegers } from '../../../base/large-integers'
import { recordOf } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { ownMember } from '../../../openapi/document'
import { readerOf } from '../../../openapi/references/resolve-reference'
import { formEncoding } from '../../../snippets/normalize'
import type { FieldEncoding } from '../../../snippets/request'
import { asWritten, serializeParameter } from '../../../snippets/serialize-parameter'
import { type FormFieldRow, isFormType } from '../form-rows'
import { documentedMedia, type ParsedOperation } from './parsed-operation'

type FormPair = [key: string, value: string | { __file: string }, mediaType?: string, fileName?: string]

/**
 * The rows of a form as its document wants them written: those of one name are a list, "tags=a,b" where it says so. They
 * need no other style then.
 */
export function styledRows(
  rows: readonly FormFieldRow[],
  bodyType: string,
  { doc, op }: ParsedOperation,
): FormFieldRow[] {
  const encoding = formEncoding(documentedMedia({ doc, op }, bodyType), readerOf(doc))
  const written = new Set<string>()
  return rows.flatMap((row) => {
    const { key: name, file } = row
    const { style, explode }: FieldEncoding = ownMember(encoding, name) ?? {}
    if (file || (style === undefined && explode === undefined)) return [row]
    if (written.has(name)) return []
    written.add(name)
    const values = rows.filter((other) => other.key === name).map(({ value }) => structureIn(value))
    const value = values.length > 1 ? values : values[0]
    return serializeParameter({ name, in: 'query', value, style, explode }, asWritten).map(
      ([key, value], place) => ({ ...row, id: place ? `${row.id}-${place}` : row.id, key, value }),
    )
  })
}

/** A list or an object that was typed as JSON. */
function structureIn(text: string): unknown {
  const typed = /^\s*[[{]/.test(text) ? tryJson(quoteLargeIntegers(text)) : undefined
  return typed ?? text
}

/** What the host sends of rows: a form, or the file that is the whole body. */
export function bodyOfRows(rows: readonly FormFieldRow[], bodyType: string, parsed: ParsedOperation) {
  if (isFormType(bodyType)) return formPairs(rows, bodyType, parsed)
  const path = rows[0]?.value
  if (!path) throw new Error('Select the file of the body again.')
  return { __file: path }
}

/** A form as the host sends it: a file goes by its path, a part has the type that the document gives it. */
export function formPairs(
  given: readonly FormFieldRow[],
  bodyType: string,
  { doc, op }: ParsedOperation,
): FormPair[] {
  const rows = styledRows(given, bodyType, { doc, op })
  if (bodyType !== 'multipart/form-data') return rows.map(({ key, value }) => [key, value])
  const typeOf = partTypes({ doc, op })
  return rows.flatMap(({ key, value, mediaType, partName, file, files }): FormPair[] => {
    const type = mediaType ?? typeOf(key)
    const pair = (content: FormPair[1]): FormPair =>
      partName ? [key, content, type ?? '', partName] : type ? [key, content, type] : [key, content]
    if (!file) return [pair(value)]
    const paths = files?.map(({ path }) => path) ?? [value]
    if (paths.length === 0 || paths.includes('')) throw new Error(`Select a file for ${key}.`)
    return paths.map((path) => pair({ __file: path }))
  })
}

/** What the document says of the parts; without a word about it an object is JSON. */
function partTypes({ doc, op }: ParsedOperation): (name: string) => string | undefined {
  const read = readerOf(doc)
  const media = documentedMedia({ doc, op }, 'multipart/form-data')
  const encoding = formEncoding(media, read)
  const properties = recordOf(recordOf(read(media.schema)).properties)
  return (name) => {
    const schema = recordOf(read(ownMember(properties, name)))
    const { type } = schema.type === 'array' ? recordOf(read(schema.items)) : schema
    return encoding?.[name]?.mediaType ?? (type === 'object' ? 'application/json' : undefined)
  }
}
