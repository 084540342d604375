// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { documentRecords } from './document-records'
import { RefusedTexts, useRefusedText } from './refused-texts'

test('half a number is there again after a crash, for its own field and as long as it is about the same', async () => {
  await documentRecords.fill('shop')
  const within = (documentId: string, of: string) => ({
    wrapper: ({ children }: { children: ReactNode }) => (
      <RefusedTexts documentId={documentId} of={of}>
        <RefusedTexts of="schema">{children}</RefusedTexts>
      </RefusedTexts>
    ),
  })
  const field = (name: string, of = 'GET /pets', documentId = 'shop') =>
    renderHook(() => useRefusedText(name), within(documentId, of)).result.current!
  const { result, unmount } = renderHook(() => useRefusedText('minimum'), within('shop', 'GET /pets'))
  result.current!.keep('1e', 5)

  // Nobody has taken the first page away.
  expect(field('minimum').read(5)).toBe('1e')
  expect(field('minimum').read(6), 'the document says something else now').toBeUndefined()
  const others = [field('maximum'), field('minimum', 'GET /cats'), field('minimum', 'GET /pets', 'game')]
  expect(others.map((other) => other.read(5))).toEqual([undefined, undefined, undefined])
  unmount()
  result.current!.keep('late', 5)
  expect(field('minimum').read(5), 'its user has left the field').toBeUndefined()
  expect(renderHook(() => useRefusedText('minimum')).result.current, 'without a place').toBeUndefined()
})
