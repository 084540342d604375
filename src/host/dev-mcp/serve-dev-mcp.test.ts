/*
 * Connects and disconnects each agent through the handlers of `serveDevMcp`, on real files in a
 * test folder. Every target starts with a file that has foreign entries, and must have exactly
 * that text again at the end.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { Mocks } from '../mock/mocks'
import { hostForTests } from '../test/host-for-tests'
import { serveDevMcp } from './serve-dev-mcp'

afterEach(() => vi.unstubAllEnvs())

test('an agent is connected and disconnected without a trace in what else its file says', async () => {
  const { host, ask, folder } = hostForTests()
  // Paths that are derived from the home directory then fall in the test's folder.
  vi.stubEnv('HOME', folder)
  vi.stubEnv('CODEX_HOME', '')
  vi.stubEnv('XDG_CONFIG_HOME', '')
  serveDevMcp(host, new Mocks(), '/program.js')
  const project = join(folder, 'project')
  mkdirSync(join(project, '.git'), { recursive: true })
  const specPath = join(project, 'api/pets.yaml')

  // The comment and the uneven spacing would be lost if the file were parsed and written out anew.
  const others = '"mcpServers": {\n    "other": { "command": "x" } // theirs\n  }'
  const { targets = [] } = await ask('devmcp:targets', { specPath })
  expect(targets.map(({ id }) => id).sort()).toEqual([
    'claude-code',
    'claude-code-cli',
    'claude-desktop',
    'codex',
    'cursor',
    'mcp-json',
  ])
  for (const { id, path } of targets) {
    // The foreign servers stand both under the project and at the top, so there are neighbours in
    // either place.
    const json = `{\n  "projects": { ${JSON.stringify(project)}: { ${others} } },\n  ${others}\n}\n`
    const text = id === 'codex' ? '# theirs\n[mcp_servers.other]\ncommand = "x" # theirs\n' : json
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
    // This `path` is the document's and hides that of the agent's file.
    const configured = async (path = specPath) =>
      (await ask('devmcp:targets', { specPath: path }))
        .targets!.filter((each) => each.configured)
        .map((each) => each.id)

    expect(await ask('devmcp:set', { target: id, specPath, baseUrl: 'http://localhost:1' })).toEqual({
      success: true,
    })
    // The agent before was removed at the end of its turn, so only this one may show.
    expect(await configured()).toEqual([id])
    // The entry serves pets.yaml: for another document of the same project it does not count as
    // configured.
    expect(await configured(join(project, 'api/others.yaml'))).toEqual([])
    expect(readFileSync(path, 'utf8')).toContain('/program.js')
    expect(await ask('devmcp:remove', { target: id, specPath })).toEqual({ success: true })
    expect(await configured()).toEqual([])
    expect(readFileSync(path, 'utf8')).toBe(text)
  }

  // Url and token are both given, so the refusal can come only from the scope of the target.
  const token = { transport: 'http', url: 'http://127.0.0.1:3333/mcp', token: 't' } as const
  expect(await ask('devmcp:set', { target: 'cursor', specPath, ...token })).toEqual({
    success: false,
    error: 'Project configs cannot store HTTP tokens. Use a personal editor config or STDIO.',
  })
})
