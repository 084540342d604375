import type { ReportHeaders, Variables } from '../run/scenario-report'
import { writtenValue } from '../written-value'
import { type Html, html } from './html'
import { jsonText } from './json-text'
import { fillText, type ReportTexts } from './report-texts'

/** So many characters of a body stand open, so many in a block that the reader opens. Nothing is longer. */
const openLength = 4000
const longest = 100_000

export const muted = (text: string): Html => html`<p class="muted">${text}</p>`

/** Names and what belongs to them. */
export const pairList = (kind: string, pairs: readonly (readonly [string, string])[]): Html =>
  html`<dl class="${kind}">${pairs.map(([name, value]) => html`<dt>${name}</dt><dd>${value}</dd>`)}</dl>`

export function headerList(headers: ReportHeaders = {}, texts: ReportTexts): Html {
  const pairs = Object.entries(headers).map(([name, value]) => [name, String(value)] as const)
  return pairs.length > 0 ? pairList('headers', pairs) : muted(texts.noHeaders)
}

/** Nothing where there are none. */
export function variableList(title: Html, variables: Variables = {}): Html {
  const pairs = Object.entries(variables).map(
    ([name, value]) => [`{{${name}}}`, writtenValue(value)] as const,
  )
  return pairs.length > 0 ? html`${title}${pairList('headers', pairs)}` : html``
}

export function bodyBlock(body: unknown, texts: ReportTexts): Html {
  const text = bodyText(body)
  if (text === '') return muted(texts.noBody)
  const shown = html`<pre class="code">${text.slice(0, longest)}</pre>`
  if (text.length <= openLength) return shown
  const total = text.length.toLocaleString(`${texts.language}-u-nu-latn`)
  if (text.length > longest) return html`${shown}${muted(fillText(texts.truncated, { total }))}`
  return html`<details class="bodyDetails"><summary>${fillText(texts.expandBody, { total })}</summary>${shown}</details>`
}

const bodyText = (body: unknown): string => (typeof body === 'string' ? body : (jsonText(body) ?? ''))
