/*
 * Upgrades a 2.0 text in YAML and compares the result as text, so that comments, quotes and flow
 * style count as well as the data.
 */
import { expect, test } from 'vitest'
import { lostComments } from '../text/comments'
import { upgradeText } from './upgrade-text'

const old = `# Ours
swagger: '2.0'
info: { title: Shop, version: '1' }
# Where
host: shop.example
x-tagGroups:
  - name: Beasts
    tags: [pets]
tags:
  - name: pets
paths:
  # Beasts
  /pets:
    get:
      tags: [pets]
      parameters:
        - { name: limit, in: query, type: integer } # how many
      responses:
        200:
          description: ok # fine
`

test('an upgrade changes what is written in another way now, and leaves comments and groups of tags alone', async () => {
  const upgraded = await upgradeText(old)
  // `host` without schemes becomes an `https` server, and `pets` gets `kind: nav` from its group.
  expect(upgraded).toBe(`# Ours
openapi: 3.2.0
info: { title: Shop, version: '1' }
x-tagGroups:
  - name: Beasts
    tags: [pets]
servers:
  - url: https://shop.example
tags:
  - name: pets
    kind: nav
paths:
  # Beasts
  /pets:
    get:
      tags: [pets]
      parameters:
        - { name: limit, in: query, schema: { type: integer } } # how many
      responses:
        200:
          description: ok # fine
`)
  // This comment stood above `host`, which is gone.
  expect(lostComments(upgraded, old)).toEqual(['# Where'])
  // A second upgrade must change nothing.
  expect(await upgradeText(upgraded)).toBe(upgraded)
})
