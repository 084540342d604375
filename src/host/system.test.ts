import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openExternal } from './system'

// The sleep of 5 seconds outlasts the 3000 ms after which a program that still runs counts as a
// success.
test.skipIf(process.platform !== 'linux').each([
  ['exit 0', true],
  ['exec sleep 5', true],
  // No browser is there.
  ['exit 3', false],
])('an address counts as opened unless the system says otherwise: %s', async (script, opens) => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-system-'))
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // The folder comes first and so hides a real xdg-open; the rest stays, for the script needs
  // sleep.
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  expect(await openExternal('https://example.com/')).toBe(opens)
  // What a document links to may start a program of this machine.
  for (const url of ['file:///etc/passwd', 'vscode://file/a.ts', 'javascript:alert(1)', '/usr/bin/true'])
    expect(await openExternal(url), url).toBe(false)
})
