import { fillPlaceholders } from '../../../request/model/variables'
import { type Draft, type DraftBody, type Field, headerOf } from './draft'

type Values = ReadonlyMap<string, string>

/** The draft with every {{name}} replaced. Fails for a name that nothing defines. */
export function fillDraft(draft: Draft, values: Values): Draft {
  const fill = (text: string) => fillPlaceholders(text, (name) => values.get(name))
  const fillField = <F extends Field | { key: string }>(field: F): F => ({
    ...field,
    key: fill(field.key),
    ...('value' in field && { value: fill(field.value) }),
  })
  const { method, url, header, body } = draft
  return {
    method,
    url: fillPlaceholders(url, (name) => {
      const value = values.get(name)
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
          raw: /[/+]json\s*(?:;|$)/i.test(contentType) ? fillJson(body.raw, values) : fill(body.raw),
        }
      case 'urlencoded':
        return { mode: 'urlencoded', urlencoded: body.urlencoded.map(fillField) }
      case 'formdata':
        return { mode: 'formdata', formdata: body.formdata.map(fillField) }
    }
  }
}

/** Inside a string a value is text, whatever marks it holds; elsewhere it is JSON of its own. */
function fillJson(json: string, values: Values): string {
  if (!json.includes('{{')) return json
  let isInString = false
  const filled = json.replace(/"|\\.|\{\{[^{}"\\]+\}\}/gs, (part) => {
    if (part === '"') isInString = !isInString
    return fillPlaceholders(part, (name) => {
      const value = values.get(name)
      return value === undefined || !isInString ? value : JSON.stringify(value).slice(1, -1)
    })
  })
  try {
    JSON.parse(filled)
  } catch {
    // The parser's own words would quote the values.
    throw new Error('Invalid JSON in the body once its variables are filled in.')
  }
  return filled
}
