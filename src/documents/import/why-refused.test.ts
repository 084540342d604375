/*
 * Gives `whyRefused` one short text per row and compares the whole refusal, with its values. The
 * last row is plain prose, which matches no pattern and gives `undefined`.
 */
import { expect, test } from 'vitest'
import { whyRefused } from './why-refused'

// For the missing comma, the parser stops at the quote before `item`: one space precedes it on the
// second line, so the column is 1 + 1 = 2.
test.each<[string, string, ReturnType<typeof whyRefused>]>([
  [
    'a collection that is cut off',
    '{"info": {"name": "A"},\n"item": [{"name":',
    { kind: 'cutOff', values: { line: 2 } },
  ],
  ['a comma too few', '{"info": {}\n "item": []}', { kind: 'json', values: { line: 2, column: 2 } }],
  ['an old collection', '{"id": "1", "order": [], "requests": []}', { kind: 'oldCollection' }],
  ['a backup', '{"version": 1, "collections": [{}], "environments": []}', { kind: 'backup' }],
  ['a file of globals', '{"values": [], "_postman_variable_scope": "globals"}', { kind: 'globals' }],
  ['an archive', 'PK\u0003\u0004\u0014', { kind: 'archive' }],
  ['a web page', '\n<!DOCTYPE html><html>', { kind: 'webPage' }],
  ['a gRPC definition', '// Shop\nsyntax = "proto3";\nmessage A {}', { kind: 'proto' }],
  ['a GraphQL schema', '""" Shop """\ntype Query {\n  me: User\n}', { kind: 'graphql' }],
  ['a letter', 'Dear all,', undefined],
])('%s is refused with what it is', (_, text, refusal) => {
  expect(whyRefused(text)).toEqual(refusal)
})
