import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { sharedApp } from './shared-app'

// What somebody's shell does at its start, and how long that takes, is not the subject.
vi.stubEnv('HOME', temporaryHome())
const app = sharedApp('/spec')

const click = (name: string) => app.page.locator(`::-p-aria([name="${name}"])`).click()
const screen = () =>
  app.page.$$eval('.xterm-rows > div', (rows) => rows.map((row) => row.textContent!.trimEnd()).join('\n'))
const type = (text: string) => app.page.keyboard.type(`${text}\n`, { delay: 10 })
const hasFocus = () => app.page.$eval('.xterm', (terminal) => terminal.contains(document.activeElement))
async function pressWithControl(key: KeyInput) {
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press(key)
  await app.page.keyboard.up('Control')
}

test('a shell opens in the folder of a document, and anew after it has ended', async () => {
  const folder = join(app.home, 'a$(touch x)')
  mkdirSync(folder)
  writeFileSync(join(folder, 'pets.yaml'), 'openapi: 3.1.0\ninfo: { title: Pets, version: "1" }\npaths: {}\n')
  await (await documentStoreOf(app.page)).call('openPaths', [join(folder, 'pets.yaml')])

  await click('Open terminal')
  await expect.poll(hasFocus).toBe(true)
  await type('unset HISTFILE; clear; echo $((6 * 7)); exit')
  await expect.poll(screen).toContain('[process exited with code 0]')
  await expect.poll(() => app.page.$eval('.xterm', (terminal) => terminal.checkVisibility())).toBe(false)

  await app.page.locator('::-p-aria(pets.yaml)').click({ button: 'right' })
  await click('Open in terminal')
  // Behind a long prompt the command runs over the line's end.
  const withoutBlanks = (text: string) => text.replace(/\s/g, '')
  await expect.poll(async () => withoutBlanks(await screen())).toContain(withoutBlanks(`cd '${folder}'`))
  await expect.poll(hasFocus).toBe(true)
  await type('unset HISTFILE; clear; pwd')
  await expect.poll(screen).toContain(`${folder}\n`)
  expect(readdirSync(folder)).toEqual(['pets.yaml'])

  // What is half typed stays out of the command.
  await app.page.keyboard.type('touch half ', { delay: 10 })
  await app.page.locator('::-p-aria(pets.yaml)').click({ button: 'right' })
  await click('Open in terminal')
  await expect.poll(async () => (await screen()).match(/ cd '/g)).toHaveLength(1)
  await expect.poll(hasFocus).toBe(true)
  await type('echo do\\ne')
  await expect.poll(screen).toContain('\ndone')
  expect(readdirSync(folder)).toEqual(['pets.yaml'])

  // The panel's edge takes no keys from the terminal.
  const edge = await app.page.waitForSelector('::-p-aria([name="Resize panels"])')
  const { x, y } = await edge!.clickablePoint()
  await app.page.mouse.move(x, y)
  await app.page.mouse.down()
  await app.page.mouse.move(x, y - 60, { steps: 5 })
  await app.page.mouse.up()
  await type('echo still he\\re')
  await expect.poll(screen).toContain('\nstill here')

  // These keys close a tab and open the settings elsewhere.
  await app.page.keyboard.type('echo one two', { delay: 10 })
  await pressWithControl('KeyW')
  await pressWithControl('Comma')
  await type('three')
  await expect.poll(screen).toContain('\none three\n')

  // The cursor stands in the text where the shell has it.
  await app.page.keyboard.sendCharacter('echo 🐚🐚')
  await app.page.keyboard.press('ArrowLeft')
  await app.page.keyboard.type('y')
  await expect.poll(screen).toContain('echo 🐚y🐚')
  await type('')
  await type('echo rea\\dy; cat -v')
  await expect.poll(screen).toContain('\nready')
  await pressWithControl('Slash')
  await type('')
  await expect.poll(screen).toContain('\n^_\n^_\n')

  // Its menu copies and pastes without a key for the running program, the second time as well.
  const word = await app.page.waitForSelector(
    '::-p-xpath(//*[contains(@class, "xterm-rows")]/*[normalize-space()="ready"])',
  )
  const offset = { x: 12, y: 8 }
  await word!.click({ offset, count: 2 })
  for (const command of ['Copy', 'Paste']) {
    await word!.click({ offset, button: 'right' })
    await app.page.locator(`::-p-aria([name="${command}"][role="menuitem"])`).click()
  }
  await expect.poll(screen).toContain('\n^_\nready')
  await type('')
  await expect.poll(screen).toContain('\n^_\nready\nready\n')
})
