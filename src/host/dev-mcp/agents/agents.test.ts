/*
 * Checks the paths that `agentsFor` gives for documents inside and outside a repository, with real
 * folders on disk.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hostForTests } from '../../test/host-for-tests'
import { agentsFor } from './agents'

test('an agent hears of the server where it looks for it: beside the repository, or where its user has moved its settings', () => {
  const { folder } = hostForTests()
  const repository = join(folder, 'shop')
  // The document lies two folders below `.git`, so the search has to climb from `api` over `docs`
  // to `shop`.
  for (const name of ['.git', 'docs/api']) mkdirSync(join(repository, name), { recursive: true })
  vi.stubEnv('CODEX_HOME', join(folder, 'codex'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const pathsFor = (document: string) =>
    Object.fromEntries(agentsFor(document).map(({ id, path }) => [id, path]))
  expect(pathsFor(join(repository, 'docs/api/pets.yaml'))).toMatchObject({
    codex: join(folder, 'codex/config.toml'),
    cursor: join(repository, '.cursor/mcp.json'),
  })
  // No `.git` turns up on the way to the root, so the document's own folder counts as the project.
  const lonely = pathsFor(join(folder, 'pets.yaml'))
  expect(lonely['mcp-json'], 'without a repository').toBe(join(folder, '.mcp.json'))
})
