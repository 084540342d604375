import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { openApp } from '../e2e/app'
import type { Figure } from './frame'
import { at, framesWhileScrolling } from './scrolling'

const lines = Array.from({ length: 20_000 }, (_, line) => `export const value${line} = ${line}`)

/** Changes of a project pass by: a long file with thousands of them, and the list of thousands of files. */
export async function run(): Promise<Figure[]> {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'project-')))
  const write = (change: string) => {
    writeFileSync(join(root, 'long.ts'), lines.map((line, at) => (at % 5 ? line : line + change)).join('\n'))
    for (let file = 0; file < 2000; file++)
      writeFileSync(join(root, 'src', `file${file}.ts`), `export const file = ${file}${change}\n`)
  }
  mkdirSync(join(root, 'src'))
  write('')
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', root, '-c', 'user.name=Ada', '-c', 'user.email=ada@shop.test', ...args])
  git('init', '--quiet')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'Before')
  write(' + 1')

  const { page, quit } = await openApp()
  await page.setViewport({ width: 1440, height: 900 })
  await page.evaluate((path) => {
    localStorage.setItem('quality.recentProjects', JSON.stringify([{ path, time: 1 }]))
  }, root)
  await page.reload()
  await page.locator(`.kr-start ul ::-p-text(${root})`).click()
  await page.waitForSelector('.kr-change-overview', { timeout: 120_000 })
  await page.locator('tbody ::-p-text(long.ts)').click()
  await page.waitForSelector('.kr-code-rows')
  await new Promise((done) => setTimeout(done, 3000))
  const code = await framesWhileScrolling(page, '.kr-code-rows', 'down')
  const files = await framesWhileScrolling(page, '.kr-project-sidebar .kre-tree-treeContainer', 'up')
  const [shown, plain] = await openNext(page)
  await quit()
  rmSync(root, { recursive: true, force: true })
  const scrolled = (what: string, frames: number[]): Figure => ({
    name: `a frame while ${what} by (median)`,
    ms: at(frames, 0.5),
    note: `slowest of 20: ${at(frames, 0.95).toFixed(0)} ms; ${frames.length} frames`,
  })
  return [
    scrolled('a file of 20,000 lines scrolls', code),
    scrolled('a list of 2,000 files scrolls', files),
    { name: 'the next file, from click to code', ms: shown, note: `${plain} frames of it without colours` },
  ]
}

/** How long the next file takes to appear, and for how many frames its code is black. */
const openNext = (page: Page) =>
  page.evaluate(async () => {
    const before = document.querySelector('.kr-code-rows')!.textContent
    const began = performance.now()
    document.querySelector<HTMLElement>('.kr-project-sidebar [role=treeitem]:not([aria-expanded])')!.click()
    let shown = 0
    let plain = 0
    for (let frame = 0; frame < 120; frame++) {
      await new Promise(requestAnimationFrame)
      const rows = document.querySelector('.kr-code-rows')
      if (!rows || rows.textContent === before) continue
      shown ||= performance.now() - began
      if (!rows.querySelector('span[style*=color]')) plain++
    }
    return [shown, plain] as const
  })
