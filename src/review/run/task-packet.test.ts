/*
 * Checks both ends of the exchange with an agent: the packet that is built from findings, and the
 * report that comes back. The first two tests take the JSON out of the packet's text and look at
 * the code cut out around each finding. The last one feeds reports to the reader, with a small
 * lookup that says which ids belong to a revision.
 */
import { expect, test } from 'vitest'
import { acceptAgentReport } from '../model/agent-report'
import type { ReviewFinding } from '../model/findings'
import { change, entry, lines, snapshotOf, workspaceOf } from '../model/test/records'
import { buildAgentTaskPacket } from './task-packet'

const before = lines(12)
const after = before.replace('line 2\n', "const password = 'x7Kq9-vLm2'\n").replace('line 12\n', 'use()\n')
/**
 * The same password stands in the changed file and in the file it imports from, so it has to be
 * masked in the surrounding context as well as at the finding.
 */
const snapshot = snapshotOf(
  { 'a.ts': after, 'b.ts': lines(5), 'c.ts': "export function use(password = 'x7Kq9-vLm2') {}\n" },
  {
    'a.ts': entry({
      imports: ['./c'],
      bindings: [{ local: 'use', imported: 'use', specifier: './c' }],
      references: [{ name: 'use', line: 12, endLine: 12, column: 0 }],
    }),
    'c.ts': entry({ symbols: [{ name: 'use', line: 1, exported: true }] }),
  },
)
const workspace = workspaceOf(snapshot, [change('a.ts', before, after)])
const finding = (line: number) =>
  ({ id: `id-${line}`, revision: 'revision-1', path: 'a.ts', side: 'new', line, title: 'T' }) as ReviewFinding

/**
 * The packet is prose followed by one fenced JSON block, which must end the text for this pattern
 * to match.
 */
const packetOf = (text: string) => JSON.parse(/\n```json\n(.*)\n```\n$/s.exec(text)![1]!)

test('an agent gets the findings with the code around them, and no secret', () => {
  const text = buildAgentTaskPacket(snapshot, workspace, [finding(2), finding(12), finding(12)], true)
  expect(text).toMatch(/^# Agent task packet\n\nIndependently assess findings\. First match/)
  const { issues, context, files, schema, reportSchema } = packetOf(text)
  expect([schema, reportSchema.revision]).toEqual(['korrindal.review-task.v1', 'revision-1'])
  const open = "const password = '[secret: 10 characters, given in the code]'"
  expect(issues[0].anchor).toEqual(['line 1', open, 'line 3', 'line 4', 'line 5'])
  expect(issues[0].before).toEqual(['line 1', 'line 2', 'line 3', 'line 4', 'line 5'])
  expect(issues[1].anchor).toEqual(['line 9', 'line 10', 'line 11', 'use()'])
  expect(context).toEqual([expect.objectContaining({ path: 'c.ts', kind: 'definition', symbol: 'use' })])
  expect(text).not.toContain('x7Kq9')
  expect(files).toEqual([
    { path: 'a.ts', sha256: 'hash of a.ts' },
    { path: 'c.ts', sha256: 'hash of c.ts' },
  ])
  // Without findings no file is listed either, although the workspace still has a change.
  const empty = packetOf(buildAgentTaskPacket(snapshot, workspace, [], false))
  expect([empty.issues, empty.context, empty.files]).toEqual([[], [], []])
})

test('of a long change an agent gets what stands around each finding', () => {
  const [old, now] = [lines(300, (line) => `old ${line}`), lines(500)]
  const rewritten = workspaceOf(snapshotOf({ 'a.ts': now }), [change('a.ts', old, now)])
  const text = buildAgentTaskPacket(snapshot, rewritten, [finding(100), finding(500)], false)
  const [middle, end] = packetOf(text).issues
  expect([middle.before.length, middle.before[40], middle.after[40]]).toEqual([81, 'old 100', 'line 100'])
  expect([end.before.at(-1), end.after.at(-1)]).toEqual(['old 300', 'line 500'])
})

test('a report is taken as a whole or not at all', () => {
  const result = { id: 'id-2', assessment: 'confirmed', reason: 'It fails.', changedFiles: 'odd' }
  // Only revision 'r' has known ids. A report may leave some out, as id-12 is never answered here,
  // but it may not repeat one or bring in a stranger.
  const accept = (results: object[], revision = 'r') =>
    acceptAgentReport(JSON.stringify({ revision, results }), (given) =>
      given === 'r' ? ['id-2', 'id-12'] : [],
    )
  expect(accept([result])).toEqual([result])
  for (const [results, revision] of [
    [[], 'r'],
    [[result], 'old'],
    [[result, result], 'r'],
    [[result, { ...result, id: 'of nobody' }], 'r'],
    [[{ ...result, reason: ' ' }], 'r'],
    [[{ ...result, assessment: 'yes' }], 'r'],
    [[{ ...result, tests: 'all' }], 'r'],
  ] as const) {
    expect(() => accept([...results], revision)).toThrow('Invalid report')
  }
  expect(() => acceptAgentReport('{', () => ['id-2'])).toThrow('Invalid report')
})
