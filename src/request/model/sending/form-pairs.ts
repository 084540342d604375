import { recordOf } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import { readerOf } from '../../../openapi/references/resolve-reference'
import { formEncoding } from '../../../snippets/normalize'
import type { FormFieldRow } from '../form-rows'
import { documentedMedia, type ParsedOperation } from './parsed-operation'

type FormPair = [key: string, value: string | { __file: string }, mediaType?: string]

/** A form as the host sends it: a file goes by its path, a part has the type that the document gives it. */
export function formPairs(
  rows: readonly FormFieldRow[],
  bodyType: string,
  { doc, op }: ParsedOperation,
): FormPair[] {
  if (bodyType !== 'multipart/form-data') return rows.map(({ key, value }) => [key, value])
  const typeOf = partTypes({ doc, op })
  return rows.flatMap(({ key, value, mediaType, file, files }): FormPair[] => {
    const type = mediaType ?? typeOf(key)
    const pair = (content: FormPair[1]): FormPair => (type ? [key, content, type] : [key, content])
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
