// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import type { HostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import { useDocumentStore } from '../../../documents/use-document-store'
import { useHostedLinks } from './hosted-links'
import {
  cancelPublishing,
  publishDocument,
  resumePublishing,
  takeBackDocument,
  usePublishing,
} from './publishing'
import { heardFromHost, requestCloudHosting } from './request-cloud-hosting'

vi.mock('./request-cloud-hosting')

const link: HostedDocumentLink = { documentId: 'd', organizationId: 'o', mcpEnabled: false }
const ask = vi.mocked(requestCloudHosting)
const state = () => renderHook(() => usePublishing('shop')).result.current

beforeEach(() => {
  useDocumentStore.setState({ documents: [{ id: 'shop', name: 'Shop' }] as never })
})

test('a document is published once at a time, and again after it has failed or was called off', async () => {
  ask.mockRejectedValueOnce(new Error('Cloud is away.'))
  await publishDocument('shop')
  expect(state()).toMatchObject({ isWaiting: false, error: 'Cloud is away.' })

  ask.mockImplementationOnce(
    (_, __, canceled) =>
      new Promise((_, reject) => canceled.addEventListener('abort', () => reject(canceled.reason))),
  )
  const waiting = [publishDocument('shop'), publishDocument('shop')]
  await vi.waitFor(() => expect(state().isWaiting).toBe(true))
  expect(ask, 'two would make two public copies').toHaveBeenCalledTimes(2)
  cancelPublishing('shop')
  await Promise.all(waiting)
  expect(state()).toMatchObject({ isWaiting: false, error: 'Canceled' })

  ask.mockResolvedValue(link)
  await publishDocument('shop')
  expect([state().error, useHostedLinks.getState().shop]).toEqual(['', link])
  await takeBackDocument('shop', 'Shop')
  expect(useHostedLinks.getState().shop).toBeUndefined()
})

test('what was begun before the page was loaded anew is heard of', async () => {
  vi.mocked(heardFromHost).mockResolvedValue(link)
  const listOpen = async () => [{ documentId: 'shop', name: 'Shop', action: 'publish' }]
  vi.stubGlobal('cloudHostingApi', { listOpen, join: vi.fn() })
  await resumePublishing()
  await vi.waitFor(() => expect(useHostedLinks.getState().shop).toEqual(link))
})
