import { fillBraces, type ValueFor } from '../../../base/names-in-braces'
import { fillJson } from '../../../request/model/fill-json'
import { type Draft, type DraftBody, type Field, headerOf } from './draft'

/** The draft with every {{name}} replaced. Fails for a name that nothing defines. */
export function fillDraft(draft: Draft, valueFor: ValueFor): Draft {
  const fill = (text: string) => fillBraces(text, valueFor)
  const fillField = <F extends Field | { key: string }>(field: F): F => ({
    ...field,
    key: fill(field.key),
    ...('value' in field && { value: fill(field.value) }),
  })
  const { method, url, header, body } = draft
  return {
    method,
    url: fillBraces(url, (name) => {
      const value = valueFor(name)
      return value === undefined ? undefined : encodeURIComponent(value)
    }),
    header: header.map(fillField),
    ...(body && { body: fillBody(body, headerOf(header, 'content-type')?.value) }),
  }

  function fillBody(body: DraftBody, contentType = ''): DraftBody {
    switch (body.mode) {
      case 'raw':
        return {
          mode: 'raw',
          raw: /[/+]json\s*(?:;|$)/i.test(contentType) ? fillJson(body.raw, valueFor) : fill(body.raw),
        }
      case 'urlencoded':
        return { mode: 'urlencoded', urlencoded: body.urlencoded.map(fillField) }
      case 'formdata':
        return { mode: 'formdata', formdata: body.formdata.map(fillField) }
      case 'file':
        return body
    }
  }
}
