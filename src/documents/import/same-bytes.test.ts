// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { holdEdit } from '../../base/held-edits'
import { downloadDocument } from '../download-document'
import { useDocumentStore } from '../use-document-store'
import { useVariablesStore } from '../variables/variables-store'
import { importFiles } from './import-files'

/**
 * `vi.mock` is moved above the imports, so the list that its factory uses has to be hoisted as
 * well.
 */
const given = vi.hoisted(() => [] as Blob[])
vi.mock('../../platform/files/download', async (original) => ({
  ...(await original<object>()),
  // Nothing is saved; the parts pile up across the tests, which is why each reads the last one.
  downloadFile: (_: string, parts: Blob[]) => given.push(...parts),
}))

/**
 * The comment, the CRLF line ends, the umlaut and the emoji would not all survive if the text were
 * parsed and written anew, or its line ends unified.
 */
const yaml = 'openapi: 3.0.3 # ours\r\ninfo: {title: "Käse 🧀", version: 1.0}\r\npaths: {}'

test.each([
  ['as it is', yaml],
  ['with a byte-order mark', `\ufeff${yaml}`],
  [
    'as JSON with a byte-order mark',
    `\ufeff${JSON.stringify({ openapi: '3.0.3', paths: {} }, null, '\t')}\n\n`,
  ],
])('a file that a browser tab opens %s is saved with the same bytes', async (_, text) => {
  const bytes = new TextEncoder().encode(text)
  expect((await importFiles([new File([bytes], 'shop.yaml')])).failures).toEqual([])
  const { activeId, documents } = useDocumentStore.getState()
  expect(documents.at(-1)!.value).toBe(text.replace('\ufeff', ''))
  await downloadDocument(activeId!)
  expect(new Uint8Array(await given.at(-1)!.arrayBuffer())).toEqual(bytes)
})

test('a download has what was typed last, also where an editor still holds it', async () => {
  await importFiles([new File([yaml], 'shop.yaml')])
  const { activeId, update } = useDocumentStore.getState()
  // The edit is made only inside this callback, so the new text can be in the download only if
  // held edits run first. `release` is assigned once `holdEdit` returns, so the callback must not
  // run during that call.
  const release = holdEdit(() => {
    release()
    update(activeId!, 'openapi: 3.1.0')
  })
  await downloadDocument(activeId!)
  expect(await given.at(-1)!.text()).toBe('openapi: 3.1.0')
})

test('a file whose letters nobody could save again is not opened', async () => {
  // Latin-1 writes "ä" as the single byte E4, which is not valid UTF-8 before an "s".
  const file = new File([Buffer.from(yaml, 'latin1')], 'old.yaml')
  const { failures } = await importFiles([file])
  expect(failures).toEqual([{ name: 'old.yaml', code: 'open', reason: expect.stringContaining('UTF-8') }])
})

test.each([
  ['latin1', ''],
  ['utf16le', '\ufeff'],
  ['utf8', '\ufeff'],
] as const)('an environment written as %s keeps its letters', async (encoding, mark) => {
  // The value names its encoding, so a variable left by the case before can't satisfy the check.
  const values = [{ key: 'password', value: `Größe-${encoding}`, enabled: true }]
  const text = JSON.stringify({ name: encoding, _postman_variable_scope: 'environment', values })
  // The mark becomes FF FE in UTF-16 and EF BB BF in UTF-8. Latin-1 can't hold it, so that case
  // has none.
  const file = new File([Buffer.from(mark + text, encoding)], 'local.json')
  expect((await importFiles([file])).failures).toEqual([])
  expect(useVariablesStore.getState().variables.at(-1)).toMatchObject({ value: `Größe-${encoding}` })
})
