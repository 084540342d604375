// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CloudHostingRequest } from '../services/cloud-hosting'
import { exchangeWithCloud } from './exchange'

const cloud = 'https://cloud.example'
/**
 * The least that parseHostedDocumentLink accepts; the result must equal it, with no publicToken
 * added.
 */
const link = { documentId: 'd', organizationId: 'o', mcpEnabled: false }

/** Cloud's window, which says whatever a page in it may say. */
function begin(prepare = async () => ({ name: 'Pets', text: 'openapi: 3.1.0' }) as CloudHostingRequest) {
  // Has to come before the exchange starts, or its poll and its time limit would run on real
  // timers.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const popup = { closed: false, postMessage: vi.fn(), close: vi.fn(() => (popup.closed = true)) }
  const open = vi.spyOn(window, 'open').mockReturnValue(popup as unknown as Window)
  const [canceled, gone] = [new AbortController(), new AbortController()]
  const ended = vi.fn()
  const published = exchangeWithCloud(cloud, prepare, { canceled: canceled.signal, gone: gone.signal })
  // Hears both outcomes, so a test can show that the exchange has not ended yet.
  published.then(ended, ended)
  // The window is opened before the exchange first awaits anything, so the nonce can be read from
  // its address at once.
  const nonce = (open.mock.lastCall![0] as URL).searchParams.get('nonce')
  const say = async (type: string, more: object = {}, { origin = cloud, source = popup as unknown } = {}) => {
    // `more` is spread last so that a test can replace the nonce.
    const data = { type: `korrindal:cloud-${type}`, nonce, ...more }
    const event = new MessageEvent('message', { data, origin })
    // The popup is a plain object and no real Window, so it is put on the finished event.
    Object.defineProperty(event, 'source', { value: source })
    window.dispatchEvent(event)
    // Lets pending promises run: the document is awaited before it is posted.
    await vi.advanceTimersByTimeAsync(0)
  }
  return { popup, canceled, gone, published, ended, say }
}

test('Cloud alone gets the document, and says what has come of it', async () => {
  const { popup, canceled, published, ended, say } = begin()
  // Each stranger fails one check only: the first has the right source, the second the right
  // origin. The guessed nonce below tests the third check alone.
  const strangers = [{ origin: 'https://elsewhere.example' }, { source: window }]
  for (const from of strangers) await say('ready', {}, from)
  await say('ready', { nonce: 'guessed' })
  expect(popup.postMessage).not.toHaveBeenCalled()
  await say('ready')
  expect(popup.postMessage).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ type: 'korrindal:cloud-document', name: 'Pets' }),
    cloud,
  )

  // Whether it is published only Cloud knows by now.
  canceled.abort(new Error('Canceled.'))
  for (const from of strangers) await say('result', { link: { ...link, documentId: 'theirs' } }, from)
  // An hour is six times the limit of 600,000 ms. After the handover neither that limit nor the
  // cancellation ends the wait or closes the window.
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect([ended.mock.calls, popup.closed]).toEqual([[], false])
  await say('result', { link })
  expect(await published).toEqual(link)
})

// Each row holds the ending, how to bring it about, a part of the message and whether the window
// is closed afterwards. Being left by its page ends the wait even after the handover, where a
// cancellation would not. A nonsensical result rejects but leaves the window open.
test.each<[string, (exchange: ReturnType<typeof begin>) => unknown, string, boolean]>([
  ['is called off', ({ canceled }) => canceled.abort(new Error('Canceled.')), 'Canceled.', true],
  ['is closed', ({ popup }) => popup.close(), 'closed before hosting completed.', true],
  ['never comes', () => vi.advanceTimersByTimeAsync(600_000), 'did not respond', true],
  [
    'is closed with the document',
    ({ say, popup }) => say('ready').then(popup.close),
    'look in Cloud whether the document is public',
    true,
  ],
  [
    'is left by its page',
    ({ say, gone }) => say('ready').then(() => gone.abort(new Error('Gone.'))),
    'Gone.',
    true,
  ],
  ['answers nonsense', ({ say }) => say('result', { link: { documentId: '' } }), 'invalidResult', false],
])('a window that %s ends the wait in words', async (_, end, said, isClosed) => {
  const exchange = begin()
  const failed = expect(exchange.published).rejects.toThrow(said)
  await end(exchange)
  // One full poll interval, since a window closed by its user is only noticed at the next poll.
  await vi.advanceTimersByTimeAsync(500)
  await failed
  // No timer may be left: however the exchange ends, it must clear both its poll and its time
  // limit.
  expect([exchange.popup.closed, vi.getTimerCount()]).toEqual([isClosed, 0])
})
