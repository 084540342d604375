/*
 * Checks the text that a user pastes for each coding agent, both for a server started per document
 * and for one reached over HTTP. Snippets are compared as exact strings or parsed back as JSON.
 * Two tests also run the command line in a real bash, which must be on the path: a stub function
 * named claude prints the words it receives, one per line, and so shows what the shell made of the
 * quoting.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { agentSnippets } from './agent-servers'

test('each agent gets the command of this installation in its own notation', () => {
  const specPath = 'C:\\my api\\pets.yaml'
  const snippets = agentSnippets({ specPath, baseUrl: ' http://x/$(rm -rf ~)`id` ' }, [
    '/bin/node',
    '/k/main.js',
  ])
  expect(snippets['claude-code-cli']).toBe(
    'claude mcp add korrindal-dev -- /bin/node /k/main.js --spec "C:\\my api\\pets.yaml" --base-url "http://x/\\$(rm -rf ~)\\`id\\`"',
  )
  expect(snippets.codex).toBe(
    '[mcp_servers.korrindal-dev]\ncommand = "/bin/node"\nargs = ["/k/main.js", "--spec", "C:\\\\my api\\\\pets.yaml", "--base-url", "http://x/$(rm -rf ~)`id`"]',
  )
  // The script, --spec with its path and --base-url with its address make five; the command is a
  // field of its own.
  expect(JSON.parse(snippets.cursor).mcpServers['korrindal-dev'].args).toHaveLength(5)
  // A base URL of blanks is trimmed to nothing, and then the flag goes as well as its value.
  expect(agentSnippets({ specPath, baseUrl: ' ' }, ['node', 'x'])['mcp-json']).toBe(`{
  "mcpServers": {
    "korrindal-dev": {
      "command": "node",
      "args": [
        "x",
        "--spec",
        "C:\\\\my api\\\\pets.yaml"
      ]
    }
  }
}`)
})

test('a shell runs nothing that the author of a document has written, and takes it as it stands', () => {
  for (const url of [
    'http://x/\\$(echo ran)',
    'http://x/\\"; echo ran; "',
    'http://x/\\\\`echo ran`',
    'http://x/ \\',
  ]) {
    // A backslash already before $ must be doubled before the sign gets its own: \$ becomes \\\$,
    // which bash reads as \$ again. The last address ends in a backslash, which undoubled would
    // escape the closing quote.
    const line = agentSnippets({ specPath: 'C:\\my api\\pets.yaml', baseUrl: url }, ['node', 'x'])[
      'claude-code-cli'
    ]
    const words = execFileSync('bash', ['-c', `claude() { printf '%s\\n' "$@"; }; ${line}`], {
      encoding: 'utf8',
    })
    // The fifth element is the empty string after the last newline.
    expect(words.split('\n').slice(-5)).toEqual(['--spec', 'C:\\my api\\pets.yaml', '--base-url', url, ''])
  }
})

test('an exclamation mark in a path is no earlier command', () => {
  const specPath = '/home/me/new!/pets (1).yaml'
  const line = agentSnippets({ specPath }, ['node', 'x'])['claude-code-cli']
  // History expansion is off in a shell that runs a script, so both options are set before the
  // line under test is read.
  const input = `set -o history\nset -H\nclaude() { printf '%s\\n' "$@"; }\n${line}\n`
  expect(execFileSync('bash', { input, encoding: 'utf8' }).split('\n')).toContain(specPath)
})

// biome-ignore-start lint/suspicious/noTemplateCurlyInString: the agents fill these in
test('over HTTP the token stands only where the file is personal', () => {
  const snippets = agentSnippets({ url: 'http://127.0.0.1:3333/mcp', token: 't"k' }, ['node', 'x'])
  expect(snippets['claude-code-cli']).toBe(
    'claude mcp add --transport http korrindal-dev http://127.0.0.1:3333/mcp --header "Authorization: Bearer t\\"k"',
  )
  expect(snippets.codex).toBe(
    '[mcp_servers.korrindal-dev]\nurl = "http://127.0.0.1:3333/mcp"\nhttp_headers = { "Authorization" = "Bearer t\\"k" }\nstartup_timeout_sec = 20',
  )
  expect(snippets.cursor).toContain('"Bearer ${env:KORRINDAL_MCP_TOKEN}"')
  expect(snippets['mcp-json']).toContain('"Bearer ${KORRINDAL_MCP_TOKEN}"')
  expect(JSON.parse(snippets['claude-desktop']).mcpServers['korrindal-dev']).toEqual({
    command: 'node',
    args: ['x', 'connect', 'http://127.0.0.1:3333/mcp'],
    env: { KORRINDAL_MCP_TOKEN: 't"k' },
  })
})
// biome-ignore-end lint/suspicious/noTemplateCurlyInString: the agents fill these in
