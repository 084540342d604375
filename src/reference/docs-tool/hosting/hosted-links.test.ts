// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { newPage } from '../../../documents/test/new-page'

const link = { documentId: 'd', organizationId: 'o', mcpEnabled: true }

test('a link is kept with its document, without its token', async () => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  await newPage('shop')
  // Imported only after `newPage`, as the module begins to follow the stored records as soon as it
  // is loaded.
  const { setHostedLink, useHostedLinks } = await import('./hosted-links')
  setHostedLink('shop', { ...link, publicToken: 't' })
  expect(useHostedLinks.getState().shop?.publicToken).toBe('t')

  // Begins a new page to see what outlasts the old one. `toEqual` ignores keys that are
  // `undefined`, so a blanked token equals none.
  const records = await newPage('shop')
  expect(records.get('shop/published')).toEqual(link)
  const next = await import('./hosted-links')
  expect(next.useHostedLinks.getState()).toEqual({ shop: link })
  next.setHostedLink('shop')
  expect((await newPage('shop')).get('shop/published')).toBeUndefined()
})
