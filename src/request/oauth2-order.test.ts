// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { getActiveSpec } from '../documents/active-document/active-spec'
import { useDocumentStore } from '../documents/use-document-store'
import { oauth2Order } from './oauth2-order'

test('the client’s secret goes where its user has typed, not where a variable leads', async () => {
  const value = JSON.stringify({ openapi: '3.1.0', servers: [{ url: 'https://api.test' }], paths: {} })
  const facts = { id: 'shop', name: 'Shop', path: null, hash: null, closed: false, dirty: true }
  useDocumentStore.setState({ documents: [{ ...facts, value }], activeId: 'shop' })
  // The document is parsed some time after the store is set. Until then oauth2Order finds no
  // document and leaves out home, so the call below has to wait.
  await vi.waitFor(() => expect(getActiveSpec().document).not.toBeNull())
  const { home, ...order } = await oauth2Order(
    { tokenUrl: 'https://led.test/token', refreshUrl: 'https://typed.test/refresh' },
    { tokenUrl: '{{login}}/token', refreshUrl: 'https://typed.test/refresh' },
  )
  expect(order.tokenUrl).toBe('https://led.test/token')
  expect(home).toMatchObject({ documentId: 'shop', origins: ['https://api.test', 'https://typed.test'] })
})
