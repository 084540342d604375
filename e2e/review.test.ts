/*
 * Reviews a small git project in the real application, from reading changes by key to handing a
 * finding to an agent and importing its verdict. The setup commits two files and then rewrites
 * them, so the working tree differs from the commit in known places. A local model server supplies
 * the review's answer. The tests share the application and the project folder: the first puts back
 * the text it alters, while the last leaves price.ts rewritten and therefore has to stay last.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findings } from './findings'
import { connectModel, startModel } from './servers/model'
import { sharedApp } from './shared-app'

const app = sharedApp()
/**
 * The temporary directory can be a link. The resolved path is used because openProject looks for
 * this very text on the page.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'shop-')))
let model: Awaited<ReturnType<typeof startModel>>

const write = (path: string, text: string) => writeFileSync(join(root, path), text)

beforeAll(async () => {
  model = await startModel()
  mkdirSync(join(root, 'src'))
  const filler = Array.from({ length: 60 }, (_, index) => `// line ${index}\n`).join('')
  write(
    'src/price.ts',
    `export function price(count: number) {\n  return count * 2\n}\n${filler}export const last = 1\n`,
  )
  write('src/cart.ts', "import { price } from './price'\n\nexport const total = price(1)\n")
  // The identity is given on the command line, so committing does not depend on the settings of
  // the machine. A failing git command throws and stops the setup.
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', root, '-c', 'user.name=Ada', '-c', 'user.email=ada@shop.test', ...args])
  git('init', '--quiet')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'Shop')
  write(
    'src/price.ts',
    `export function price(count: number) {\n  return count * 3\n}\n${filler}export const last = 2\n`,
  )
  write('src/cart.ts', "import { price } from './price'\n\nexport const total = price(2)\n")
})
afterAll(() => {
  model.close()
  rmSync(root, { recursive: true, force: true })
})

/**
 * Makes the project the only recent one, then reloads, since the stored list is read when the page
 * starts. Waiting for the start page first makes sure that the new hash has taken effect. It can
 * be called again in the middle of a test to see what survives a reload.
 */
async function openProject(page: Page) {
  await page.evaluate((path) => {
    localStorage.setItem('quality.recentProjects', JSON.stringify([{ path, time: 1 }]))
    location.hash = '/'
  }, root)
  await page.waitForSelector('.kr-start')
  await page.reload()
  await page.locator(`.kr-start ul ::-p-text(${root})`).click()
  await page.waitForSelector('.kr-change-overview')
}

const click = (page: Page, text: string) => page.locator(`::-p-text(${text})`).click()
/**
 * A missing element gives an empty text, so a poll can go on until it appears.
 */
const text = (page: Page, selector: string) =>
  page.$eval(selector, (element) => element.textContent).catch(() => '')

test('keys lead from change to change and on to the next file, and what was read stays read', async () => {
  const { page } = app
  await openProject(page)
  expect(await findings(page)).toEqual([])
  await page.locator('tbody ::-p-text(price.ts)').click()
  await page.waitForSelector('.kr-code-rows:focus')
  expect(await findings(page)).toEqual([])
  await page.keyboard.press('n')
  await expect.poll(() => text(page, '.kr-block[data-current] h3')).toContain('Change 2 · L64')
  await page.keyboard.press('p')
  // One r for each of the two changes in price.ts; after the second, the next file opens by
  // itself. The p before returns to the first change, so neither is skipped.
  for (const _ of [1, 2]) await page.keyboard.press('r')
  await expect.poll(() => text(page, '.kr-file-header h2')).toBe('src/cart.ts')

  // The name in the changed line shows what it means.
  await page.waitForSelector('.kr-symbol')
  await page.keyboard.press('ArrowRight')
  // The card shows the function as it stands on disk, with the 3, and not as it was committed with
  // the 2.
  await expect.poll(() => text(page, '.kr-hover-card')).toContain('return count * 3')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.kr-hover-card', { hidden: true })

  await openProject(page)
  const read = () => page.$$eval('tr[data-read]', (rows) => rows.map((row) => row.textContent))
  // Reopening includes a reload, so the mark must have been stored. Only price.ts has it, since
  // cart.ts was opened but not marked.
  await expect.poll(read).toEqual([expect.stringContaining('price.ts')])
  // An agent takes back half of what was read, and no line is left that could tell.
  const source = readFileSync(join(root, 'src/price.ts'), 'utf8')
  write('src/price.ts', source.replace('count * 3', 'count * 2'))
  await expect.poll(read).toEqual([])
  write('src/price.ts', source)
  await expect.poll(read).toEqual([expect.stringContaining('price.ts')])
})

test('a module of the project leads to its files', async () => {
  const { page } = app
  await openProject(page)
  await click(page, 'Project structure')
  await page.locator('.kr-module-box').click()
  await expect.poll(() => text(page, '.kr-structure-tools h3')).toBe('src')
})

test('a finding stands at its line, goes to an agent, and comes back with a verdict', async () => {
  const { page } = app
  const finding = {
    path: 'src/cart.ts',
    side: 'new',
    line: 3,
    priority: 'P1',
    title: 'Counts twice',
    evidence: 'It says 2.',
    recommendation: 'Say 1.',
    category: 'robustness',
    confidence: 'high',
  }
  // The model's answer is fixed before the review starts, so the outcome is known in advance.
  await connectModel(page, model, JSON.stringify({ findings: [finding] }))
  await openProject(page)
  await click(page, 'AI review changes')
  await expect.poll(() => text(page, '.kr-review-state')).toContain('Review complete')
  await page.locator('.kr-file-results ::-p-text(cart.ts)').click()
  await page.locator('.kr-file-result ::-p-text(L3)').click()
  await expect
    .poll(() => text(page, '.kr-code-space > :has(.kr-finding) .kr-code-line'))
    .toContain('price(2)')
  await click(page, 'Add to Agent task')
  await click(page, 'Preview full packet')
  const packet = (await text(page, '.kr-packet > pre'))!
  expect(packet).toContain('Counts twice')
  expect(await findings(page)).toEqual([])

  // Splitting at the code fences gives the text before the first block at index 0 and that block
  // at index 1. It holds the revision and the issue ids that the report must name.
  const { revision, issues } = JSON.parse(packet.split(/```(?:json)?\n/)[1]!)
  // Whoever repairs something changes the code that the report speaks of.
  write('src/price.ts', 'export const price = (count: number) => count * 2\n')
  // Editing a file gives the packet a new revision but must not drop the finding. The report below
  // still names the old revision, as one from an agent that has changed the code would.
  await expect.poll(() => text(page, '.kr-packet > pre')).not.toContain(revision)
  expect(await text(page, '.kr-packet > pre')).toContain('Counts twice')
  await click(page, 'Import Agent report')
  const results = [{ id: issues[0].id, assessment: 'false_positive', reason: 'Two are sold.' }]
  await page.locator('.kr-packet-report textarea').click()
  // Enters the whole report as a single input, without a key press for each character.
  await page.keyboard.sendCharacter(JSON.stringify({ revision, results }))
  await click(page, 'Validate report')
  await click(page, 'Report details')
  await expect.poll(() => text(page, '.kr-agent-report')).toContain('Two are sold.')
})
