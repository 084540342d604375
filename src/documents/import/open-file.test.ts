// @vitest-environment jsdom
import { expect, it, vi } from 'vitest'
import { useDocumentStore } from '../use-document-store'
import { importAndTell } from './import-and-tell'
import { openFile } from './open-file'
import { openFiles } from './open-files'

// The import itself is replaced, so both tests see only which files are handed to it.
vi.mock('./import-and-tell', () => ({ importAndTell: vi.fn() }))

it('lets the window hear what was chosen, which finds out where the files lie', () => {
  const heard = vi.fn()
  // A capturing listener on the window runs before the chooser's own handler, which removes the
  // input. It hears the event only if the input is in the page when the event is sent.
  window.addEventListener('change', heard, { capture: true, once: true })
  // `openFile` returns nothing, so the input is taken from the `this` of the recorded click.
  const click = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(() => {})
  openFile()
  const chooser = click.mock.contexts[0] as HTMLInputElement

  chooser.dispatchEvent(new Event('change', { bubbles: true }))

  expect(heard).toHaveBeenCalledOnce()
  expect(importAndTell).toHaveBeenCalledOnce()
  expect(document.querySelector('input')).toBeNull()
})

it('makes a document of each collection that was opened, and leaves alone what was there before', async () => {
  const schema = 'https://schema.getpostman.com/json/collection/v2.1.0/collection.json'
  const collection = JSON.stringify({ info: { name: 'Shop', schema }, item: [] })
  const documentOf = (id: string, value = collection) => {
    return { id, name: `${id}.json`, value, path: null, hash: null, dirty: true, closed: false }
  }
  const remove = vi.fn(async () => true)
  const open = async () => {
    const opened = [documentOf('shop'), documentOf('pets', '{"openapi": "3.2.0"}'), documentOf('toys')]
    useDocumentStore.setState(({ documents }) => ({ documents: [...documents, ...opened] }))
    return true
  }
  useDocumentStore.setState({ documents: [documentOf('draft'), documentOf('older')], open, remove })

  expect(await openFiles()).toBe(true)

  // "draft" and "older" hold a collection too, but their ids were known before; "pets" is new, but
  // no collection. Only "shop" and "toys" are both.
  expect(remove.mock.calls).toEqual([['shop'], ['toys']])
  const files = vi.mocked(importAndTell).mock.lastCall![0]
  expect(files.map(({ name }) => name)).toEqual(['shop.json', 'toys.json'])
  expect(await files[0]!.text()).toBe(collection)
})
