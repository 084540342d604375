// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { useDocumentStore } from '../../../documents/use-document-store'
import { useHostedLinks } from './hosted-links'

const key = 'korrindal.cloud.documents'
const link = { documentId: 'd', organizationId: 'o', mcpEnabled: true }

test('links are kept without tokens, and go with their documents', async () => {
  // Parses the storage at each call, so each check sees what is there at that moment.
  const stored = () => JSON.parse(localStorage.getItem(key)!)
  const long = { ...link, documentId: 'x'.repeat(600) }
  // Three entries: one with a token, one whose id has 600 characters, and one that is null. The
  // check below wants the first alone, stripped of its token.
  localStorage.setItem(key, JSON.stringify({ later: { ...link, publicToken: 't' }, long, none: null }))
  const { result } = renderHook(useHostedLinks)
  expect(stored()).toEqual({ later: link })

  const outcome = await act(() => useDocumentStore.getState().importText('pets.yaml', 'openapi: 3.2.0'))
  // The id is not known beforehand, so it is taken from the outcome of the import.
  const id = (outcome as { documentId: string }).documentId
  act(() => result.current[1](id, { ...link, publicToken: 't' }))
  expect(result.current[0][id]?.publicToken).toBe('t')
  expect(stored()).toEqual({ later: link, [id]: link })

  await act(() => useDocumentStore.getState().remove(id))
  expect(stored()).toEqual({ later: link })
})
