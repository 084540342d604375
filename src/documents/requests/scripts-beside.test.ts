// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { documentRecords } from '../records/document-records'
import { hasScriptsBeside } from './scripts-beside'

const scripted = { request: { scripts: { before: '', after: 'pm.test("ok", () => {})' } } }
const plain = { request: { scripts: { before: ' ', after: '' } } }

test.each([
  ['request/GET /pets', scripted, true],
  ['request/GET /pets', plain, false],
  ['named/GET /pets', [plain, { ...scripted, name: 'Mine' }], true],
  ['named/GET /pets', [plain], false],
  ['draft', scripted, false],
])('with the record %s %j a document has scripts beside it: %s', (kind, value, expected) => {
  documentRecords.keep(`shop/${kind}`, value)
  documentRecords.keep('other/request/GET /pets', scripted)
  expect(hasScriptsBeside('shop')).toBe(expected)
  documentRecords.keep(`shop/${kind}`, undefined)
})
