// Holds the walls between the rooms: who may import whom.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve, sep } from 'node:path'

const root = resolve(import.meta.dirname, '../src')

const pure = ['openapi', 'snippets', 'datamodel/core']
const areas = [
  'editor',
  'workspace',
  'request',
  'debugger',
  'reference',
  'tools',
  'schema-designer',
  'datamodel',
  'review',
  'codescan',
  'assistant',
  'chat',
]
const below = ['base', ...pure, 'bridge', 'ui-kit', 'locales', 'platform']

/** The rooms that each room may import, beside itself. */
const allowed = {
  base: [],
  openapi: ['base'],
  snippets: ['base', 'openapi'],
  'datamodel/core': ['base', 'openapi', 'snippets'],
  bridge: ['base'],
  locales: ['base'],
  'ui-kit': ['base', 'locales'],
  platform: ['base', ...pure, 'bridge', 'locales', 'ui-kit'],
  ...Object.fromEntries(areas.map((area) => [area, [...below, ...areas]])),
  shell: [...below, ...areas],
  // What the host shares with the page is data and rules, never a view.
  host: ['base', ...pure, 'bridge', 'request/model', 'request/auth', 'workspace/model'],
  desktop: ['base', 'host', 'bridge'],
}
const rooms = Object.keys(allowed).sort((a, b) => b.length - a.length)
const roomOf = (path) => rooms.find((room) => path === room || path.startsWith(`${room}/`))
const isTest = (path) => /\.test\.tsx?$|(^|\/)test\//.test(path)

const problems = []
for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
  if (!entry.isFile() || !/\.tsx?$/.test(entry.name)) continue
  const file = join(entry.parentPath, entry.name)
  const path = relative(root, file).split(sep).join('/')
  const from = roomOf(path)
  if (!from || isTest(path)) continue
  for (const [, , target] of readFileSync(file, 'utf8').matchAll(
    /(from|import)\s*\(?\s*['"](\.[^'"]+)['"]/g,
  )) {
    const wanted = relative(root, resolve(dirname(file), target))
      .split(sep)
      .join('/')
    const to = roomOf(wanted)
    if (!to || to === from) continue
    const open = allowed[from].some((room) => wanted === room || wanted.startsWith(`${room}/`))
    if (!open) problems.push(`src/${path}: ${from}/ may not import ${to}/ (${target})`)
  }
}

for (const problem of problems) console.error(problem)
process.exitCode = problems.length > 0 ? 1 : 0
