/*
 * Looks up the operation around a line by its indentation alone, in YAML and in JSON that is
 * printed with one member per line.
 */
import { expect, test } from 'vitest'
import { operationAt } from './operation-at'

/**
 * The `get: it` inside the block text looks like a method, but `description` above it resets the
 * choice before the real `get` is reached.
 */
const yaml = `openapi: 3.1.0
paths:
  /pets:
    summary: All
    get:
      description: |
        get: it

      responses: {}
    post:
      parameters:
        - name: get
components:
  a: 1`
const json = JSON.stringify({ paths: { '/pets': { get: { a: 1 } } } }, null, 2)

test.each([
  [yaml, 'get: it', 'get /pets'],
  [yaml, 'responses', 'get /pets'],
  [yaml, 'post', 'post /pets'],
  [yaml, 'name: get', 'post /pets'],
  [yaml, 'summary', 'none'],
  [yaml, 'a: 1', 'none'],
  [json, '"a"', 'get /pets'],
])('of %j the line with %j belongs to %s', (text, content, operation) => {
  const lines = text.split('\n')
  const source = { getLineContent: (line: number) => lines[line - 1]! }
  const found = operationAt(source, lines.findIndex((line) => line.includes(content)) + 1)
  expect(found ? `${found.method} ${found.path}` : 'none').toBe(operation)
})
