/*
 * Runs a table of texts through detectImportFormat and compares the whole result. Each row gives a
 * title, a text, the expected format and, where the result carries more, those further fields.
 * Several rows hold signs of two formats, or a near miss of one, and so pin down the order and
 * strictness of the checks.
 */
import { expect, test } from 'vitest'
import { detectImportFormat } from './import-format'

/**
 * Has no schema: a name together with a list of items is enough. The blanks around the name check
 * that it is trimmed.
 */
const collection = { info: { name: ' Shop ' }, item: [] }

test.each<[string, string, string, object?]>([
  ['blanks', ' \n ', 'unknown'],
  ['a command below a comment', '# note\nexport TOKEN=x\n  curl /a', 'curl'],
  ['a command copied from a terminal', 'me@host:~$ curl /a', 'curl'],
  ['a word that begins like the command', 'curling', 'unknown'],
  [
    'a document that shows commands',
    'openapi: 3.1.0\ninfo:\n  description: |\n    Try\n    curl /a',
    'openapi',
  ],
  ['a document that begins with a comment', '# curl\r\nswagger: "2.0"\r\n', 'openapi'],
  ['indented YAML', ' info: {}\n swagger : "2.0"', 'openapi'],
  ['YAML with every key in quotes', '"info": {}\n"openapi": "3.1.0"', 'openapi'],
  ['a capital letter', 'Swagger: 2', 'unknown'],
  ['a JSON document', '\uFEFF{"openapi": "3.0.0"}', 'openapi', { document: { openapi: '3.0.0' } }],
  ['a collection', JSON.stringify(collection), 'postman', { collectionName: 'Shop' }],
  [
    'a collection without a name',
    '{"info": {"schema": "https://schema.getpostman.com/JSON/collection/v2.0.0/"}}',
    'postman',
    { collectionName: '' },
  ],
  ['an environment', '{"name": "Dev", "values": []}', 'unknown'],
  ['a JSON list', '["openapi: 3"]', 'unknown'],
])('%s', (_, text, format, more = {}) => {
  // A row without a fourth value also requires that the result has neither document nor
  // collectionName.
  expect(detectImportFormat('any.txt', text)).toEqual({ format, ...more })
})
