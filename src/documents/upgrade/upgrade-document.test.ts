// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { changeText } from '../active-document/edit-document'
import { useDocumentStore } from '../use-document-store'
import { upgradeDocument } from './upgrade-document'

/** Answers of the worker that are on their way. */
const late: (() => Promise<void>)[] = []
/**
 * Stands in for the worker: it speaks up once after its making, then holds each answer in `late`
 * until the test lets it go.
 */
class Upgrader {
  onmessage = (_: { data: unknown }) => {}
  constructor() {
    // Not at once: whoever makes the worker can set `onmessage` only after the constructor has
    // returned.
    queueMicrotask(() => this.onmessage({ data: null }))
  }
  postMessage(document: Blob) {
    late.push(async () => {
      const text = (await document.text()).replace('3.0.3', '3.2.0')
      this.onmessage({ data: { result: { text, lostComments: [] } } })
    })
  }
}
vi.stubGlobal('Worker', Upgrader)

test('what is typed while a document is written anew is in it', async () => {
  const value = 'openapi: 3.0.3\ninfo: {title: Shop}\npaths: {}\n'
  const shop = { id: 'shop', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  const upgrade = upgradeDocument('shop')
  const arrive = async () => {
    await vi.waitFor(() => expect(late).toHaveLength(1))
    await late.shift()!()
  }
  await vi.waitFor(() => expect(late).toHaveLength(1))
  // The first answer is still held back here and is made from the text with `Shop`, which the
  // store no longer has.
  changeText('shop', (text) => text.replace('Shop', 'Pet shop'))
  // The first answer is dropped because the text differs, the second comes from the text with `Pet
  // shop` and is taken.
  await arrive()
  await arrive()
  await upgrade
  const [written] = useDocumentStore.getState().documents
  expect(written!.value).toBe(value.replace('Shop', 'Pet shop').replace('3.0.3', '3.2.0'))
})
