// Holds the order of the rooms: imports run downwards, no files import each other in a circle, and each is imported
// somewhere. What is forgotten in a list or a table shows by that.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'

const root = resolve(import.meta.dirname, '../src')

/** Lowest first: a room may import itself and what stands before it. CONTRIBUTING.md tells what each holds. */
const order = [
  'base',
  'openapi',
  'snippets',
  'request/model',
  'datamodel/core',
  'ai/model',
  'scenario/model',
  'chat/model',
  'codescan/model',
  'review/model',
  'bridge',
  'locales',
  'ui-kit',
  'platform',
  'editor',
  'ai',
  'documents',
  'schema-designer',
  'request',
  'tools',
  'reference',
  'codescan',
  'debugger',
  'datamodel',
  'review',
  'scenario',
  'chat',
  'assistant',
  'workspace',
  'shell',
]
/**
 * The host stands beside the page, and its folders have an order of their own. What several of them need lies in
 * `host/` itself.
 */
const hostOrder = [
  'source-code',
  'host',
  'host/settings',
  'host/network',
  'host/sessions',
  'host/protocol',
  'host/judge',
  'host/calls',
  'host/scenario',
  'host/mock',
  'host/dev-mcp',
  // These need no other, or only the first ones.
  'host/specprobe',
  'host/account',
  'host/variables',
  'host/ai',
  'host/cloud-hosting',
  'host/conversations',
  'host/database',
  'host/documents',
  'host/import',
  'host/oauth2',
  'host/records',
  'host/codescan',
  'host/review',
  'host/terminal',
  'host/updates',
  // It starts them all.
  'host/services',
  'desktop',
]
/**
 * The text of a document, and the versions it may have, are for those who edit it, bring it or make one. All others ask
 * `openapi/reading/` what it says, or two tools tell different things of the same API.
 */
const written = /^openapi\/(?:parse-spec|upgrade\/)/
const writers = [
  ...['openapi', 'source-code', 'editor', 'documents', 'codescan', 'chat/model', 'assistant', 'review'],
  // These write an operation or a schema back.
  ...['debugger/save-operation.ts', 'datamodel/live/component-patch.ts'],
  // These read the files.
  ...['platform/spec-reader.ts', 'host/files-beside.ts', 'host/dev-mcp/specification.ts'],
  ...['host/specprobe/main.ts'],
]
const mayReadText = (path) => writers.some((each) => `${path}/`.startsWith(`${each}/`))

/** What nobody imports all the same: programs, pages, what is found by its folder, and what scripts/ and Vite name. */
const begins = (path) =>
  /(?:^|\/)main\.tsx?$|\.d\.ts$|^locales\/.*\/index|^ui-kit\/gallery\/sections\//.test(path) ||
  [
    'bridge/window-script.ts',
    'bridge/cloud/opener.ts',
    'host/ai/web-relay.ts',
    'host/import/converter.ts',
    'host/protocol/script-realm/outside.ts',
    'ui-kit/is-rtl.ts',
  ].includes(path)

/** What they share with the page is data, rules and texts, never a view. */
const shared = order.slice(0, order.indexOf('locales') + 1)

const rooms = [...order, ...hostOrder].sort((a, b) => b.length - a.length)
const roomOf = (path) => rooms.find((room) => `${path.replace(/\.tsx?$/, '')}/`.startsWith(`${room}/`))
const mayImport = (from, to) => {
  if (!hostOrder.includes(from)) return order.indexOf(to) >= 0 && order.indexOf(to) <= order.indexOf(from)
  return shared.includes(to) || (hostOrder.includes(to) && hostOrder.indexOf(to) <= hostOrder.indexOf(from))
}

const files = readdirSync(root, { recursive: true })
  .map((path) => path.split(sep).join('/'))
  .filter((path) => /\.tsx?$/.test(path) && !/\.test\.tsx?$|(^|\/)test\//.test(path))
const known = new Set(files)
const problems = []
/** What each file imports at once; what it loads on demand closes no circle. */
const imports = new Map()
const imported = new Set()

for (const path of files) {
  const file = join(root, path)
  const own = []
  if (!roomOf(path) || (/^host\/[^/]+\//.test(path) && roomOf(path) === 'host'))
    problems.push(`src/${path} is in no room: name its folder in this order.`)
  for (const [, call, target] of readFileSync(file, 'utf8').matchAll(
    /\b(?:from|import|URL)\s*(\(?)\s*['"](\.[^'"]+)['"]/g,
  )) {
    const wanted = relative(root, resolve(dirname(file), target))
      .split(sep)
      .join('/')
    const [from, to] = [roomOf(path), roomOf(wanted)]
    if (from && to && !mayImport(from, to)) {
      problems.push(`src/${path}: ${from}/ may not import ${to}/ (${target})`)
    }
    if (written.test(wanted) && !mayReadText(path)) {
      problems.push(`src/${path}: ask openapi/reading/ what a document says, in place of ${target}`)
    }
    const found = [wanted, `${wanted}.ts`, `${wanted}.tsx`, `${wanted}/index.ts`].find((name) =>
      known.has(name),
    )
    imported.add(found)
    if (found && !call) own.push(found)
  }
  imports.set(path, own)
}

const done = new Set()
function follow(path, way) {
  const start = way.indexOf(path)
  if (start >= 0) problems.push(`A circle of imports: ${[...way.slice(start), path].join(' → ')}`)
  if (start >= 0 || done.has(path)) return
  for (const next of imports.get(path)) follow(next, [...way, path])
  done.add(path)
}
for (const path of files) {
  follow(path, [])
  if (!imported.has(path) && !begins(path))
    problems.push(`src/${path}: nothing but tests imports it. Is it missing in a list?`)
}

for (const problem of problems) console.error(problem)
process.exitCode = problems.length > 0 ? 1 : 0
