import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { openApp, temporaryHome } from '../e2e/app'
import { documentStoreOf } from '../e2e/document-store'
import type { Figure } from './frame'
import { freezesDuring, pause } from './freezes'
import { intoTitle } from './into-title'
import { largeDocument } from './large-document'

/** An unpacked release of another version, which then does the same in turn with ours. */
const other = process.env.KORRINDAL_AGAINST
const rounds = 3

/** Work on a document of 13 MB: how long the page stands still at the worst moment of each. */
export async function run(): Promise<Figure[]> {
  const versions = { ours: [] as Freezes[], ...(other && { theirs: [] as Freezes[] }) }
  for (let round = 0; round < rounds; round++) {
    versions.ours.push(await edit())
    if (other) versions.theirs?.push(await edit(other))
  }
  const least = (freezes: Freezes[], name: keyof Freezes) => Math.min(...freezes.map((run) => run[name]))
  return (Object.keys(versions.ours[0]!) as (keyof Freezes)[]).flatMap((name): Figure[] => {
    const ms = least(versions.ours, name)
    if (!versions.theirs) return [{ name, ms }]
    const before = least(versions.theirs, name)
    return [
      { name, ms, ratio: ms / before },
      { name: '  the same in the other version', ms: before, ratio: 1 },
    ]
  })
}

type Freezes = Awaited<ReturnType<typeof edit>>

async function edit(program?: string) {
  const { page, quit } = await openApp({ program })
  await page.setViewport({ width: 1920, height: 1200 })
  const path = join(temporaryHome(), 'large.json')
  writeFileSync(path, largeDocument())
  const documents = await documentStoreOf(page)
  await documents.call('openPaths', [path])
  await page.evaluate(() => {
    location.hash = '#/spec'
  })
  // A version that begins with the tree has no way to it.
  const way = '::-p-aria([name="Endpoints"][role="button"])'
  await page.waitForSelector(`.kr-explorer, ${way}`)
  await (await page.$(way))?.click()
  const folder = await page.waitForSelector('.kr-explorer [role="treeitem"][aria-label$="actions"]')
  await pause(3000)

  const rename = async () => {
    await folder!.click({ button: 'right' })
    await page.locator('::-p-text(Rename folder)').click()
    await page.locator('.kr-modal input').fill('workflows')
    await page.keyboard.press('Enter')
    await page.waitForSelector('.kr-explorer [role="treeitem"][aria-label$="workflows"]')
  }
  const [renaming = 0] = await freezesDuring(page, rename)
  const undo = async () => {
    await page.keyboard.down('Control')
    await page.keyboard.press('z')
    await page.keyboard.up('Control')
  }

  await page.locator('::-p-aria([name="Schemas"][role="button"])').click()
  await page.waitForSelector('.kr-document-schemas li')
  await pause(1000)
  const [designing = 0] = await freezesDuring(page, async () => {
    await page.locator('::-p-text(Add field)').click()
    await page.waitForSelector('li[aria-label="newField"]')
  })
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.kr-document-schemas', { hidden: true })
  const [undoing = 0] = await freezesDuring(page, undo)

  const [opening = 0] = await freezesDuring(page, () => intoTitle(page))
  const [typing = 0] = await freezesDuring(page, async () => {
    for (const character of 'words with pauses') {
      await page.keyboard.press(character === ' ' ? 'Space' : (character as 'a'))
      await pause(character === ' ' ? 1500 : 80)
    }
  })

  const [conflict = 0] = await freezesDuring(page, async () => {
    writeFileSync(path, readFileSync(path, 'utf8').replace('"title": "', '"title": "Their '))
    await page.waitForSelector('.kr-compared-texts .monaco-diff-editor .view-line')
  })
  await quit()
  return {
    'renaming a folder of 200 operations': renaming,
    'adding a field to a schema': designing,
    'taking that back': undoing,
    'the first look at its text': opening,
    'typing with pauses': typing,
    'another program changes the file meanwhile': conflict,
  }
}
