/*
 * Checks that PublishedCode keeps one link for each project root, survives a new instance, and
 * leaves the public token out of what it writes. The files are also read directly, since a look
 * through read alone could not show what is on disk.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { PublishedCode } from './published-code'

test('each project knows where its documentation is published, and nobody can read that with what is kept', async () => {
  const { folder } = hostForTests()
  const link = { documentId: 'd1', organizationId: 'o1', mcpEnabled: true }
  const published = new PublishedCode(folder)
  expect(await published.read('/shop')).toBeUndefined()
  await published.write('/shop', { ...link, publicToken: 'q7Rt9vBx' })
  await published.write('/shop/web', { ...link, documentId: 'd2' })
  const files = readdirSync(join(folder, 'code-documentation'))
  const kept = files.map((name) => readFileSync(join(folder, 'code-documentation', name), 'utf8'))
  expect(kept.join()).not.toContain('q7Rt9vBx')

  // A second instance has only the files to go by.
  const next = new PublishedCode(folder)
  expect(await next.read('/shop')).toEqual(link)
  // Writing undefined removes the link. "/shop/web" has to stay although its path begins with
  // "/shop": roots are told apart as whole texts.
  await next.write('/shop', undefined)
  expect([await next.read('/shop'), (await next.read('/shop/web'))?.documentId]).toEqual([undefined, 'd2'])
})
