/*
 * Runs `configureAgent` and `servedTo` on real files in temporary folders and compares the text
 * character for character, since comments, indentation and neighbours have to survive an edit.
 * JSON and TOML go through the same two functions; the file's ending decides which editor works.
 * The last tests cover what must not be written: a file that changed meanwhile, and content that
 * can't be edited.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AgentServer } from '../../../bridge/agent-servers'
import { writeWhole } from '../../write-whole'
import type { Agent } from './agents'
import { configureAgent, servedTo } from './configure-agent'

// A spy keeps the real function, so files do get written, yet one test can put a step of its own
// before a single call.
vi.mock('../../write-whole', { spy: true })

/**
 * With `null` the folder exists but the file doesn't, which is a different start from an empty
 * text.
 */
function agentWith(text: string | null, name = 'mcp.json', keys = ['mcpServers', 'korrindal-dev']): Agent {
  const folder = mkdtempSync(join(tmpdir(), 'agent-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'made', name)
  mkdirSync(join(folder, 'made'))
  if (text !== null) writeFileSync(path, text)
  return { id: 'cursor', label: '', scope: 'user', path, keys }
}
const textOf = ({ path }: Agent) => readFileSync(path, 'utf8')
const server: AgentServer = { command: 'node', args: ['a'] }
const codex = ['mcp_servers', 'korrindal-dev']

/**
 * The first line gets no indent, as the template around it supplies that. `entry('    ')` puts
 * `"command"` behind six spaces: four of the indent and two of the unit.
 */
const entry = (indent: string, unit = '  ') =>
  [
    '"korrindal-dev": {',
    `${unit}"command": "node",`,
    `${unit}"args": [`,
    `${unit}${unit}"a"`,
    `${unit}]`,
    '}',
  ].join(`\n${indent}`)

test.each([
  ['no file', null, `{\n  "mcpServers": {\n    ${entry('    ')}\n  }\n}\n`],
  ['an empty object', '{}', `{\n  "mcpServers": {\n    ${entry('    ')}\n  }\n}`],
  [
    'comments, a neighbour on one line, and members of others',
    '{\n  // mine\n  "theme": 1,\n  "mcpServers": {\n    "b": { "command": "x" } // b\n  },\n  "z": [1,2]\n}\n',
    `{\n  // mine\n  "theme": 1,\n  "mcpServers": {\n    "b": { "command": "x" }, // b\n    ${entry('    ')}\n  },\n  "z": [1,2]\n}\n`,
  ],
  [
    'tabs and a trailing comma',
    '{\n\t"mcpServers": {\n\t\t"b": {},\n\t}\n}',
    `{\n\t"mcpServers": {\n\t\t"b": {},\n\t\t${entry('\t\t', '\t')}\n\t}\n}`,
  ],
])('an entry is added to %s, and taken away again', async (_, before, after) => {
  const agent = agentWith(before)
  expect(await servedTo(agent)).toBeUndefined()
  await configureAgent(agent, server)
  expect(textOf(agent)).toBe(after)
  // The arguments are just `a`, without `--spec`, so the answer is the path handed in as that of
  // the running server.
  expect(await servedTo(agent, '/api.yaml')).toEqual({ specPath: '/api.yaml' })
  await configureAgent(agent, undefined)
  expect(await servedTo(agent)).toBeUndefined()
  // Without a neighbour an empty `mcpServers` stays behind, so only texts with `"b"` return to
  // their beginning. Even there a trailing comma is lost, because removing the last member takes
  // the comma before it.
  if (before?.includes('"b"')) expect(textOf(agent)).toBe(before.replace('{},\n\t}', '{}\n\t}'))
})

test.each([
  [
    'the first',
    '{"mcpServers": {\n  "korrindal-dev": {}, // ours\n  // b\n  "b": {}\n}}',
    '{"mcpServers": {\n   // ours\n  // b\n  "b": {}\n}}',
  ],
  [
    'one on the same line',
    '{"mcpServers": {"a": 1, "korrindal-dev": {}, "b": 2}}',
    '{"mcpServers": {"a": 1,  "b": 2}}',
  ],
])('%s entry goes without its neighbours', async (_, before, after) => {
  const agent = agentWith(before)
  await configureAgent(agent, undefined)
  expect(textOf(agent)).toBe(after)
})

test('a table of a TOML file comes and goes, however it is written', async () => {
  // The header inside the multi-line string is only text. A search by lines would take it for our
  // table.
  const own = '# mine\nmodel = "x"\n\n[mcp_servers.a]\ncommand = """\n[mcp_servers.korrindal-dev]\n"""\n'
  const agent = agentWith(own, 'config.toml', codex)
  await configureAgent(agent, server)
  expect(textOf(agent)).toBe(`${own}\n[mcp_servers.korrindal-dev]\ncommand = "node"\nargs = ["a"]\n`)
  await configureAgent(agent, { type: 'http', url: 'http://x', headers: { Authorization: 'Bearer t' } })
  expect(textOf(agent)).toContain('url = "http://x"')
  expect(textOf(agent)).not.toContain('"node"')

  // Our entry stands here in two forms, as a dotted key in the parent table and as an inner table
  // with a quoted name. `korrindal-devil` merely begins alike and has to stay.
  const mixed = `[mcp_servers]\na.command = "x"\nkorrindal-dev.command = "old"\n\n[mcp_servers."korrindal-dev".env] # ours\nX = "1"\n\n[mcp_servers.korrindal-devil]\ny = 1 # z\n`
  writeFileSync(agent.path, mixed)
  await configureAgent(agent, undefined)
  expect(textOf(agent)).toBe('[mcp_servers]\na.command = "x"\n\n\n[mcp_servers.korrindal-devil]\ny = 1 # z\n')
})

test('what an agent writes into its file at the same moment stays', async () => {
  const theirs = '{ "theme": "dark" }'
  const agent = agentWith('{}')
  // The other text lands after `configureAgent` has read `{}` but before the real write, so its
  // check finds a file that differs from what it read. The inner call reaches the real function,
  // as the replacement holds for one call only.
  vi.mocked(writeWhole).mockImplementationOnce((...order) => {
    writeFileSync(agent.path, theirs)
    return writeWhole(...order)
  })
  await expect(configureAgent(agent, server)).rejects.toThrow('changed at the same moment')
  expect(textOf(agent)).toBe(theirs)
  // A second try reads the file anew, and so builds on the other's text.
  await configureAgent(agent, server)
  expect(textOf(agent)).toContain('dark')
})

// The last text is valid TOML, but a header can't extend an inline table. The edited text
// therefore fails to read, before anything is written.
test.each([
  ['mcp.json', '{ "mcpServers": { "a": '],
  ['mcp.json', '[]'],
  ['mcp.json', '{ "mcpServers": [] }'],
  ['config.toml', 'a = '],
  ['config.toml', 'mcp_servers = { a = { command = "x" } }\n'],
])('%s that holds %s is never touched', async (name, text) => {
  const agent = agentWith(text, name, name.endsWith('toml') ? codex : undefined)
  await expect(configureAgent(agent, server)).rejects.toThrow()
  expect(textOf(agent)).toBe(text)
})
