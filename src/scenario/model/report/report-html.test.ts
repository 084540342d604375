import { expect, test } from 'vitest'
import type { ReportStep, ScenarioReport } from '../run/scenario-report'
import { summaryOf } from '../run/sum-up'
import { jsonText } from './json-text'
import { buildScenarioReportHtml } from './report-html'
import { reportLanguages } from './report-languages'
import { reportTexts } from './report-texts'

const step = (changes: Partial<ReportStep> = {}): ReportStep => ({
  index: 0,
  ref: 'GET /pets',
  name: 'List pets',
  status: 'passed',
  durationMs: 5,
  ...changes,
})

const reportOf = (steps: ReportStep[], changes: Partial<ScenarioReport> = {}): ScenarioReport => ({
  name: 'Pets',
  status: 'passed',
  summary: summaryOf(steps, 999.6),
  variables: {},
  steps,
  ...changes,
})

const page = (steps: ReportStep[], changes?: Partial<ScenarioReport>, language?: string) =>
  buildScenarioReportHtml(reportOf(steps, changes), language)

/** What a reader of the part after `from` sees. */
const textAfter = (html: string, from: string) =>
  html
    .slice(html.indexOf(from))
    .replace(/<[^>]+>/g, ' ')
    .replace(/\s+/g, ' ')

test('whoever opens a report learns what failed, and why', () => {
  const failed = { name: 'Status is 200', passed: false, error: 'Expected 200, got 500' }
  const rows = [0, 1, 2].map((stepIteration) =>
    step({ index: 1, name: 'Pay', method: 'post', stepIteration, stepIterations: 3, assertions: [failed] }),
  )
  rows[1]!.status = 'failed'
  const html = page(
    [
      ...rows,
      step(),
      step({ index: 2, status: 'error', error: 'connect ECONNREFUSED' }),
      step({ index: 3, status: 'skipped', notRun: true, notRunReason: 'Skipped by plan' }),
    ],
    { status: 'failed', name: ' Pay <now> ', generatedAt: '2025-01-31' },
  )
  expect(html).toContain('<title>Pay &lt;now&gt; — Scenario Test Report</title>')
  expect(textAfter(html, '>Failures<')).toMatch(
    /^>Failures Pay — Expected 200, got 500 List pets — connect ECONNREFUSED Steps List pets 5ms/,
  )
  expect(textAfter(html, '>Conclusion<')).toContain('1 execution(s) failed and 1 raised an error.')
  expect(html).toContain('3 of 3 checks failed')
  expect(textAfter(html, '>Steps<')).toContain('Execution 2/3 · Failed · 5ms')
  const blocks = [...html.matchAll(/<details class="(\w+)"(?: id="[\w-]+")?( open)?>/g)]
  expect(blocks.map(([, kind, open]) => `${kind}${open ?? ''}`)).toEqual([
    'step',
    'step open',
    'iterDetails',
    'iterDetails open',
    'iterDetails',
    'step open',
    'step open',
  ])
})

test('a report needs nothing beside it and runs nothing', () => {
  const attack = '"><script src="//a.test"></script><img src=x onerror=alert(1)>'
  const hostile = step({
    name: attack,
    ref: attack,
    method: attack,
    error: attack,
    status: 'error',
    assertions: [{ name: attack, passed: false, error: attack }],
    request: { url: attack, headers: { [attack]: attack }, body: attack },
    response: { status: 200, statusText: attack, body: { [attack]: attack } },
    extracted: { [attack]: attack },
  })
  const html = page([hostile], { name: attack, generatedAt: attack })
  expect(html).not.toMatch(/<(?:script|img|link|iframe)|@import|url\(/i)
})

test('nobody finds a secret in it', () => {
  const secret = 'h7Gf53kLmn0Q'
  const body = { user: 'ann', token: secret, nested: [{ password: secret }] }
  const html = page(
    [
      step({
        status: 'failed',
        error: `refused: Bearer ${secret}`,
        assertions: [{ name: 'A', passed: false, error: `Expected 1, got {"token":"${secret}"}` }],
        request: {
          url: `https://me:${secret}@a.test/?api_key=${secret}`,
          headers: { Authorization: `Bearer ${secret}` },
          body: `password=${secret}&page=2`,
        },
        response: { status: 200, headers: { 'Set-Cookie': [secret] }, body },
        extracted: { token: secret },
        variablesAfter: { token: secret },
      }),
    ],
    { variables: { API_KEY: secret, page: '2' } },
  )
  expect(html).not.toContain(secret)
  expect(html).toContain('Bearer ••••••')
  expect(html).toContain('&quot;user&quot;: &quot;ann&quot;')
})

test.each([
  ['', 'No body.'],
  [0, '<pre class="code">0</pre>'],
  ['a'.repeat(4000), '<pre class="code">aaa'],
  ['a'.repeat(4001), 'Body (4,001 characters)</summary>'],
  ['a'.repeat(100_000), 'Body (100,000 characters)</summary>'],
  ['a'.repeat(100_001), 'aaa</pre><p class="muted">Content truncated for readability (100,001 characters'],
])('body %#', (body, shown) => {
  const html = page([step({ response: { status: 200, body } })])
  expect(html).toContain(shown)
  expect(html.match(/a{2000,}/)?.[0].length ?? 0).toBe(
    Math.min(String(body).length, 100_000) * Number(!!body),
  )
})

test('only what holds itself is cut', () => {
  const shared = { a: 1 }
  const body: Record<string, unknown> = { one: shared, other: shared, big: 12345678901234567890n }
  body.self = body
  const text = jsonText(body)
  expect(text.match(/"a": 1/g)).toHaveLength(2)
  expect(text).toContain('"self": "[Circular]"')
  expect(text).toContain('"12345678901234567890"')
})

test('every language says the same', () => {
  const places = (text: string) => text.match(/\{\w+\}/g)?.sort()
  for (const { code } of reportLanguages) {
    const texts = reportTexts(code)
    expect(Object.keys(texts)).toEqual(Object.keys(reportTexts('en-US')))
    for (const [key, english] of Object.entries(reportTexts('en-US'))) {
      expect(places(texts[key as keyof typeof texts]), `${code} ${key}`).toEqual(places(english))
    }
  }
  expect(page([step()], {}, 'ja-JP')).toContain('<html lang="ja-JP">')
  expect(page([step()], {}, 'ja-JP')).toContain('シナリオテストレポート')
  expect(page([step()], {}, 'it-IT')).toBe(page([step()], {}, 'en-US'))
})
