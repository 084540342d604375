// @vitest-environment jsdom
import { expect, test } from 'vitest'

const key = 'korrindal.cloud.documents'
const link = { documentId: 'd', organizationId: 'o', mcpEnabled: true }

test('links are kept without tokens', async () => {
  const stored = () => JSON.parse(localStorage.getItem(key)!)
  const long = { ...link, documentId: 'x'.repeat(600) }
  localStorage.setItem(key, JSON.stringify({ later: { ...link, publicToken: 't' }, long, none: null }))
  const { setHostedLink, useHostedLinks } = await import('./hosted-links')
  expect(stored()).toEqual({ later: link })

  setHostedLink('now', { ...link, publicToken: 't' })
  expect(useHostedLinks.getState().now?.publicToken).toBe('t')
  expect(stored()).toEqual({ later: link, now: link })
  setHostedLink('now')
  expect(stored()).toEqual({ later: link })
})
