// @vitest-environment jsdom
import { fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'
import type { HostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import { useDocumentStore } from '../../../documents/use-document-store'
import { i18nReady } from '../../../platform/texts-ready'
import { PublishControl } from '../../local-page/publish-control'
import { useHostedLinks } from './hosted-links'
import {
  cancelPublishing,
  publishDocument,
  resumePublishing,
  takeBackDocument,
  usePublishing,
} from './publishing'
import { heardFromHost, requestCloudHosting, requestFromTab } from './request-cloud-hosting'

// Without a factory each function of the module becomes a mock that returns `undefined`, so each
// test sets the answers it needs.
vi.mock('./request-cloud-hosting')
// The rest of the module stays real. The prefix shows in what is sent that the text went through
// `publishedText`, and no worker is needed.
vi.mock('../../export/run-docs-export', async (original) => ({
  ...(await original<object>()),
  publishedText: async ({ text }: { text: string }) => `Public: ${text}`,
}))

const link: HostedDocumentLink = { documentId: 'd', organizationId: 'o', mcpEnabled: false }
const ask = vi.mocked(requestCloudHosting)
/**
 * Renders the hook anew at each call: the result is a snapshot, to be taken again after a change.
 */
const state = () => renderHook(() => usePublishing('shop')).result.current

beforeEach(() => {
  useDocumentStore.setState({ documents: [{ id: 'shop', name: 'Shop', value: '' }] as never })
})

test('a document is published once at a time, and again after it has failed or was called off', async () => {
  ask.mockRejectedValueOnce(new Error('Cloud is away.'))
  await publishDocument('shop')
  expect(state()).toMatchObject({ isWaiting: false, error: 'Cloud is away.' })

  // Never settles by itself, only with the reason of the abort, so the run stays open until it is
  // canceled.
  ask.mockImplementationOnce(
    (_, __, canceled) =>
      new Promise((_, reject) => canceled.addEventListener('abort', () => reject(canceled.reason))),
  )
  const waiting = [publishDocument('shop'), publishDocument('shop')]
  await vi.waitFor(() => expect(state().isWaiting).toBe(true))
  // One call is the failed attempt above, the other belongs to the pair: the second of the two
  // found a run for `shop` and returned at once.
  expect(ask, 'two would make two public copies').toHaveBeenCalledTimes(2)
  cancelPublishing('shop')
  await Promise.all(waiting)
  // The message is that of the `DOMException` with which `cancelPublishing` aborts the run.
  expect(state()).toMatchObject({ isWaiting: false, error: 'Canceled' })

  // Answers the unpublishing below as well. The link that comes back then is dropped, since only
  // the action `publish` keeps one.
  ask.mockResolvedValue(link)
  await publishDocument('shop')
  expect([state().error, useHostedLinks.getState().shop]).toEqual(['', link])
  await takeBackDocument('shop', 'Shop')
  expect(useHostedLinks.getState().shop).toBeUndefined()
})

test('what was begun before the page was loaded anew is heard of', async () => {
  vi.mocked(heardFromHost).mockResolvedValue(link)
  const listOpen = async () => [{ documentId: 'shop', name: 'Shop', action: 'publish' }]
  // `join` only has to exist: its result goes to `heardFromHost`, which is mocked.
  vi.stubGlobal('cloudHostingApi', { listOpen, join: vi.fn() })
  await resumePublishing()
  // `resumePublishing` starts the runs without waiting for them, so the link may come after it has
  // returned.
  await vi.waitFor(() => expect(useHostedLinks.getState().shop).toEqual(link))
})

test('what an agent has documented is published and taken back by its reader alone, and its program hears of it', async () => {
  await i18nReady
  // This is where `cloudOrigin` looks first; the address expected at the end is built from it.
  document.head.innerHTML = '<meta name="korrindal-cloud" content="https://cloud.test">'
  let known: HostedDocumentLink | undefined
  const told: object[] = []
  const publications = {
    readLink: async () => known,
    tell: async (publication: { hosted?: HostedDocumentLink | null }) => {
      told.push(publication)
      // `hosted: null` forgets the link, while a message without the key, such as `authorizing`,
      // leaves it as it is.
      if ('hosted' in publication) known = publication.hosted ?? undefined
    },
  }
  const sent: object[] = []
  // Calls `prepare` itself, since that is what yields the request; the test can then compare what
  // would be sent.
  vi.mocked(requestFromTab).mockImplementation(async (prepare) => {
    sent.push(await prepare())
    return link
  })
  render(<PublishControl name="Shop" text="paths: {}" publications={publications} />)
  const press = async (name: string) => fireEvent.click(await screen.findByText(name))
  expect(told).toEqual([])
  await press('Host on Cloud')
  await press('Unpublish')
  await waitFor(() => expect(screen.queryByText('Unpublish')).toBeNull())
  // The first publication has no `existing` link; taking it back sends that link with an empty
  // text.
  expect(sent).toEqual([
    { name: 'Shop', text: 'Public: paths: {}', existing: undefined, action: 'publish' },
    { name: 'Shop', text: '', existing: link, action: 'unpublish' },
  ])
  // The error is a key of the texts: the reader sees its translation, while the program is told
  // the key itself.
  vi.mocked(requestFromTab).mockRejectedValueOnce(new Error('docs.hosting.notSetUp'))
  await press('Host on Cloud')
  await screen.findByText('No Cloud is set up for publishing.')
  const address = 'https://cloud.test/console/documents/d'
  // Each of the three actions tells two things in order: that it asks for permission, then how it
  // ended.
  expect(told).toEqual([
    { status: 'authorizing' },
    { status: 'published', link: address, hosted: link },
    { status: 'authorizing' },
    { status: 'local', hosted: null },
    { status: 'authorizing' },
    { status: 'failed', error: 'docs.hosting.notSetUp' },
  ])
})
