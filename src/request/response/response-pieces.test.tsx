import { renderToStaticMarkup } from 'react-dom/server'
import '../../locales/i18n'
import { expect, test } from 'vitest'
import { jsonRpcErrorSummary } from '../model/json-rpc-error'
import { HighlightMatches } from './highlight-matches'
import { KvTable } from './kv-table'

test.each([
  ['aaaa', 'aa', '<mark>aa</mark><mark>aa</mark>'],
  ['Name', 'NA', '<mark>Na</mark>me'],
  ['Name', '', 'Name'],
  ['<b>', 'b', '&lt;<mark>b</mark>&gt;'],
])('%s searched for "%s"', (text, query, expected) => {
  expect(renderToStaticMarkup(<HighlightMatches text={text} query={query} />)).toBe(expected)
})

test.each([
  ['{"jsonrpc":"2.0","error":{"code":-32601,"message":"Method not found"}}', '-32601 · Method not found'],
  [{ jsonrpc: '1.0', error: { code: 1, message: 'x' } }, undefined],
  [{ jsonrpc: '2.0', error: 'x' }, undefined],
  ['<html>', undefined],
])('the failure in %j', (body, expected) => expect(jsonRpcErrorSummary(body)).toBe(expected))

test('a repeated header has a row for each value', () => {
  const html = renderToStaticMarkup(<KvTable entries={{ 'set-cookie': ['a=1', 'b=2'], etag: undefined }} />)
  expect(html.match(/set-cookie/g)).toHaveLength(2)
  expect(html).toContain('<td>etag</td><td><bdi></bdi></td>')
})
