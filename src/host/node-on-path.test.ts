/*
 * Lays out three folders on disk and checks that nodeOnPath finds the entry that resolves to the
 * given binary, or hands that binary back.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { nodeOnPath } from './node-on-path'
import { hostForTests } from './test/host-for-tests'

test.skipIf(process.platform === 'win32')(
  'Node is named as its next version will be, and never by the name of another one',
  () => {
    const { folder } = hostForTests()
    const [older, own, linked] = ['20', '24', 'bin'].map((name) => join(folder, name)) as [
      string,
      string,
      string,
    ]
    for (const place of [older, own, linked]) mkdirSync(place)
    for (const place of [older, own]) writeFileSync(join(place, 'node'), '')
    symlinkSync(join(own, 'node'), join(linked, 'node'))
    // The first folder holds another file named node, so a match by name alone would stop there;
    // the link precedes its target, so the link must be the answer.
    const path = [older, linked, own].join(delimiter)
    expect(nodeOnPath(join(own, 'node'), path)).toBe(join(linked, 'node'))
    expect(nodeOnPath(join(own, 'node'), older), 'it is on no path').toBe(join(own, 'node'))
  },
)
