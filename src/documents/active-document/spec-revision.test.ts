/*
 * Checks how versions are counted: asking twice about one text counts nothing, and another text
 * adds one.
 */
import { expect, test } from 'vitest'
import { fingerprint } from '../../base/fingerprint'
import { trackSpecRevision } from './spec-revision'

test('each other text is a new version, as is one that changed while the conversation was closed', () => {
  let text = 'a'
  const revision = trackSpecRevision(() => text)
  const shown = () => revision.specRevision
  expect([shown(), shown()]).toEqual(Array(2).fill({ version: 0, fingerprint: fingerprint('a') }))
  text = 'b'
  expect([shown(), shown()]).toEqual(Array(2).fill({ version: 1, fingerprint: fingerprint('b') }))

  // The step is committed before its text arrives. As the fingerprint fits, version 7 stays; only
  // the later text d makes it 8.
  revision.commitRevision({ version: 7, fingerprint: fingerprint('c') })
  text = 'c'
  expect(shown().version).toBe(7)
  revision.commitRevision({ version: 7, fingerprint: fingerprint('c') })
  text = 'd'
  expect(shown()).toEqual({ version: 8, fingerprint: fingerprint('d') })
})
