import { fillBraces, namePattern, namesInBraces, type ValueFor } from '../../../base/names-in-braces'
import { isXmlMedia } from '../../../openapi/example-value/xml-text'
import { isNoPiece } from '../../../openapi/path-template'
import { fillAnyJson, fillJson } from '../../../request/model/fill-json'
import { fillXml } from '../../../request/model/fill-xml'
import { requestError } from '../../../request/model/request-error'
import { isOpenJson } from '../../../request/model/strict-json'
import { sanitizeHeaderValue } from '../../../snippets/serialize-parameter'
import { type Draft, type DraftBody, type Field, headerOf } from './draft'

const wholePiece = new RegExp(`(?<=[^/:]/)${namePattern}(?=/|$)`, 'g')

/** The draft with every {{name}} replaced. Fails for a name that nothing defines. */
export function fillDraft(draft: Draft, valueFor: ValueFor, isAsItIs = false): Draft {
  const fill = (text: string) => fillBraces(text, valueFor)
  const fillField = <F extends Field | { key: string }>(field: F): F => ({
    ...field,
    key: fill(field.key),
    ...('value' in field && { value: fill(field.value) }),
  })
  const { method, url, header, body } = draft
  // Without a piece the path would be that of another operation.
  const [path = ''] = url.split('?', 1)
  for (const [written] of path.matchAll(wholePiece)) {
    const name = namesInBraces(written)[0]!
    if (isNoPiece(valueFor(name))) throw requestError('missing_value', `Enter path parameter ${name}.`)
  }
  return {
    method,
    url: fillBraces(url, (name) => {
      const value = valueFor(name)
      return value === undefined ? undefined : encodeURIComponent(value)
    }),
    // A line break would start a header of its own.
    header: header.map((field) => {
      const { key, value } = fillField(field)
      return { key, value: sanitizeHeaderValue(value) }
    }),
    ...(body && { body: fillBody(body, headerOf(header, 'content-type')?.value) }),
  }

  function fillerFor(contentType: string, text: string) {
    if (/[/+]json\s*(?:;|$)/i.test(contentType)) return isAsItIs ? fillAnyJson : fillJson
    if (isXmlMedia(contentType)) return fillXml
    // People send JSON under whatever name their client gives to all.
    return /^\s*[[{]/.test(text) && isOpenJson(text) ? fillAnyJson : fillBraces
  }

  function fillBody(body: DraftBody, contentType = ''): DraftBody {
    switch (body.mode) {
      case 'raw':
        return { mode: 'raw', raw: fillerFor(contentType, body.raw)(body.raw, valueFor) }
      case 'urlencoded':
        return { mode: 'urlencoded', urlencoded: body.urlencoded.map(fillField) }
      case 'formdata':
        return { mode: 'formdata', formdata: body.formdata.map(fillField) }
      case 'file':
        return body
    }
  }
}
