// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../use-document-store'
import { openReferredFile } from './open-referred-file'

// An undefined result means that nothing may be opened: the reference climbs out of the folder, is
// absolute, or the document has no path to start from. The Windows case also expects backslashes
// and a decoded space.
test.each([
  ['/home/ann/shop/api.yaml', './schemas/pet.yaml#/Pet', ['/home/ann/shop/schemas/pet.yaml']],
  ['C:\\shop\\api.yaml', 'schemas/a%20pet.yaml', ['C:\\shop\\schemas\\a pet.yaml']],
  ['/home/ann/shop/api.yaml', '../../.ssh/id_rsa', undefined],
  ['/home/ann/shop/api.yaml', '/etc/hosts', undefined],
  [null, 'pet.yaml', undefined],
])('in %s the reference %s opens %j', async (path, reference, opened) => {
  const openPaths = vi.fn(async (_: string[]) => ({ failures: [] }))
  useDocumentStore.setState({ activeId: 'shop', documents: [{ id: 'shop', path }] as never, openPaths })
  await openReferredFile(reference)
  expect(openPaths.mock.lastCall?.[0]).toEqual(opened)
})
