import { expect, test } from 'vitest'
import { planReviewBatches } from './batches'
import { relatedCodeForHunk } from './related-code'
import { buildReviewContext } from './review-context'
import { change, entry, lines, snapshotOf, workspaceOf } from './test/records'

const plan = (changes: ReturnType<typeof change>[], snapshot = snapshotOf({})) => {
  const workspace = workspaceOf(snapshot, changes)
  return {
    snapshot,
    workspace,
    batches: [...planReviewBatches(snapshot, workspace)].filter((batch) => batch !== undefined),
  }
}

test('changes are cut into ranges of 60 lines, and packed by six files', () => {
  expect(plan([]).batches).toEqual([])
  const long = plan([change('a.ts', '', lines(130))])
  expect(long.batches.flat().map(({ side, from, to }) => [side, from, to])).toEqual([
    ['new', 1, 60],
    ['new', 61, 120],
    ['new', 121, 130],
  ])
  const many = plan(['g', 'b', 'c', 'd', 'e', 'f', 'a'].map((name) => change(name, 'old\n', 'new\n')))
  expect(many.batches.map((batch) => batch.map(({ path, side }) => `${path} ${side}`))).toEqual([
    ['a', 'b', 'c', 'd', 'e', 'f'].flatMap((name) => [`${name} old`, `${name} new`]),
    ['g old', 'g new'],
  ])
})

test('a batch is full when the next target would make its text longer than 28,000 characters', () => {
  const long = (name: string) => `${name} "${'x'.repeat(120)}"`
  const paths = ['a.ts', 'b.ts', 'c.ts']
  const after = lines(300, (line) => long(`use(${line})`))
  const symbols = paths.map((path) => [
    path,
    entry({
      symbols: [{ name: 'use', line: 2, endLine: 3 }],
      references: [{ name: 'use', line: 5, endLine: 5, column: 0 }],
    }),
  ])
  const snapshot = snapshotOf(
    {
      'package.json': '{"dependencies":{"a":"1"}}',
      ...Object.fromEntries(paths.map((path) => [path, after])),
    },
    Object.fromEntries(symbols),
  )
  const { workspace, batches } = plan(
    paths.map((path) => change(path, 'old\n', after)),
    snapshot,
  )
  const length = (targets: (typeof batches)[number]) =>
    JSON.stringify(buildReviewContext(snapshot, workspace, targets)).length
  expect(batches.length).toBeGreaterThan(3)
  for (const [index, batch] of batches.entries()) {
    if (batch.length > 1) expect(length(batch)).toBeLessThanOrEqual(28_000)
    const next = batches[index + 1]?.[0]
    if (next) expect(length([...batch, next])).toBeGreaterThan(28_000)
  }
})

test('the context shows the lines around, or the whole function when it is short', () => {
  const before = lines(400)
  const edited = (...at: number[]) =>
    lines(400, (line) => (at.includes(line) ? `edited ${line}` : `line ${line}`))
  const windows = (after: string, symbols: { name: string; line: number; endLine: number }[] = []) => {
    const snapshot = snapshotOf({ 'a.ts': after }, { 'a.ts': entry({ symbols }) })
    const { workspace, batches } = plan([change('a.ts', before, after)], snapshot)
    const [file] = buildReviewContext(snapshot, workspace, batches[0]!).files
    const ranges = (side: 'before' | 'after') => file![side].map(({ from, to }) => [from, to])
    return { before: ranges('before'), after: ranges('after'), file: file! }
  }
  const one = windows(edited(100))
  expect([one.before, one.after]).toEqual([[[92, 108]], [[92, 108]]])
  expect(one.file.after[0]!.lines[8]).toBe('100: edited 100')
  expect(one.file.preamble.after).toEqual({
    lines: Array.from({ length: 40 }, (_, index) => `${index + 1}: line ${index + 1}`),
    truncated: true,
  })
  // Windows that touch are one.
  expect(windows(edited(100, 117)).after).toEqual([[92, 125]])
  expect(windows(edited(100, 118)).after).toEqual([
    [92, 108],
    [110, 126],
  ])
  const inFunction = (endLine: number) => windows(edited(100), [{ name: 'f', line: 50, endLine }]).after
  expect([inFunction(150), inFunction(250)]).toEqual([[[50, 150]], [[92, 108]]])
  // Where lines were only added, the old side shows the place.
  const inserted = before.replace('line 100\n', 'line 100\nnew\n')
  expect(windows(inserted).before).toEqual([[92, 107]])
})

test('versions of packages and whether a JSON file can be read go along', () => {
  const contextOf = (manifest: string) => {
    const snapshot = snapshotOf({ 'package.json': manifest })
    const { workspace, batches } = plan([change('a.json', '{}', '{'), change('a.yaml', 'a', 'b')], snapshot)
    const { files, dependencies } = buildReviewContext(snapshot, workspace, batches[0]!)
    return { valid: files.map(({ jsonValid }) => jsonValid), dependencies }
  }
  const manifest = '{"dependencies":{"a":"1","b":"1"},"devDependencies":{"a":"2"}}'
  expect(contextOf(manifest)).toEqual({ valid: [false, undefined], dependencies: { a: '2', b: '1' } })
  expect(contextOf('{').dependencies).toBeUndefined()
})

test('definitions that a hunk uses come first, then the callers of what it changes', () => {
  const snapshot = snapshotOf(
    {
      'users.ts': lines(30),
      'db.ts': lines(10),
      'log.ts': lines(10),
      'app.ts': lines(10),
      'users.test.ts': lines(10),
    },
    {
      'users.ts': entry({
        imports: ['./db'],
        symbols: [
          { name: 'find', line: 10, endLine: 12, exported: true },
          { name: 'clean', line: 20, endLine: 22 },
        ],
        references: [
          { name: 'db.query', line: 11, endLine: 11, column: 2 },
          { name: 'clean', line: 11, endLine: 11, column: 12 },
          { name: 'db.query', line: 21, endLine: 21, column: 2 },
          { name: 'log', line: 11, endLine: 11, column: 20 },
        ],
        bindings: [
          { local: 'db', imported: '*', specifier: './db' },
          { local: 'log', imported: 'default', specifier: './log' },
        ],
      }),
      'db.ts': entry({ symbols: [{ name: 'query', line: 4, endLine: 5 }] }),
      'log.ts': entry({ symbols: [{ name: 'writeLine', line: 4, endLine: 5, exported: true }] }),
      'app.ts': entry({
        imports: ['./users'],
        references: [{ name: 'find', line: 8, endLine: 8, column: 0 }],
        bindings: [{ local: 'find', imported: 'find', specifier: './users' }],
      }),
      'users.test.ts': entry({
        imports: ['./users'],
        references: [{ name: 'users.find', line: 3, endLine: 3, column: 0 }],
        bindings: [{ local: 'users', imported: '*', specifier: './users' }],
      }),
    },
  )
  const edited = change(
    'users.ts',
    lines(30, (line) => (line === 11 ? 'old' : `line ${line}`)),
    lines(30),
  )
  const found = relatedCodeForHunk(snapshot, workspaceOf(snapshot, [edited]), edited, edited.hunks[0]!)
  expect(found.map(({ path, line, endLine, kind, symbol }) => [path, line, endLine, kind, symbol])).toEqual([
    ['db.ts', 2, 7, 'definition', 'db.query'],
    ['users.ts', 18, 24, 'definition', 'clean'],
    ['log.ts', 2, 7, 'definition', 'log'],
    ['app.ts', 6, 10, 'caller', 'find'],
    ['users.test.ts', 1, 5, 'test', 'users.find'],
  ])
})

test('a model sees that a secret was committed, where, and not which', () => {
  const pem = '-----BEGIN PRIVATE KEY-----\nMIIEowIBAAKCAQEA\n-----END PRIVATE KEY-----'
  const after = `const key = \`${pem}\`\nsend({ token: 'ghp_16C7e42F292c6912E7710c838347Ae178B4a' })\nlast()\n`
  const { snapshot, workspace, batches } = plan([change('a.ts', 'old\n', after)])
  const [file] = buildReviewContext(snapshot, workspace, batches[0]!).files
  expect(file!.after[0]!.lines).toEqual([
    `1: const key = \`[secret: ${pem.length} characters, given in the code]`,
    '2: ',
    '3: `',
    "4: send({ token: '[secret: 40 characters, given in the code]' })",
    '5: last()',
  ])

  // Also one that is no longer there, and in the code around.
  const secret = 'q61xK9zzPq7LmT2vB8'
  const symbols = [{ name: 'key', line: 1, endLine: 1 }]
  const around = snapshotOf(
    { 'mail.yaml': 'smtp', 'app.ts': `const key = '${secret}'\nuse(key)\n` },
    {
      'app.ts': entry({ symbols }),
      'mail.yaml': entry({
        references: [{ name: 'key', line: 1, endLine: 1, column: 0 }],
        bindings: [{ local: 'key', imported: 'key', specifier: './app' }],
        imports: ['./app'],
      }),
    },
  )
  const removed = plan([change('mail.yaml', `password: ${secret}\n`, 'key\n')], around)
  const told = buildReviewContext(around, removed.workspace, removed.batches[0]!)
  expect(told.files[0]!.before[0]!.lines).toEqual(['1: password: [secret: 18 characters, given in the code]'])
  expect(Object.values(told.context).map(({ content }) => content)).toEqual([
    expect.stringContaining("const key = '[secret: 18 characters, given in the code]'"),
  ])
})
