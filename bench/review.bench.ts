import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
  await quit()
  rmSync(root, { recursive: true, force: true })
  return [
    {
      name: 'a frame while a file of 20,000 lines scrolls by (median)',
      ms: at(code, 0.5),
      note: `slowest of 20: ${at(code, 0.95).toFixed(0)} ms; ${code.length} frames`,
    },
  ]
}
