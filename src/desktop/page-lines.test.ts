/*
 * Joins the page's real `lineOver` to the host's real `PageLines` by a faked network in which a
 * message takes 5 ms. `openPage` builds both ends and hands out the ways to break what lies
 * between: `cut` ends the socket, `swallow` silences it, `spoil` damages messages. The tests ask
 * and broadcast while the line breaks, then check that nothing was lost, doubled or overtaken. The
 * clock is faked, so nothing arrives until a test advances it.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WebSocket as HostSocket } from 'ws'
import { hostEnded } from '../bridge/line'
import { lineOver } from '../bridge/socket-line'
import { longText } from '../host/file-text'
import { hostForTests } from '../host/test/host-for-tests'
import { PageLines } from './page-lines'

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('reportError', (error: unknown) => console.error(error))
})
afterEach(() => void vi.useRealTimers())

/** A page and its host, and between them a network that carries messages until it is cut. */
function openPage(fetchTexts = async (_tickets: readonly string[]): Promise<string[]> => []) {
  const { host } = hostForTests()
  const lines = new PageLines(host, true)
  const ends = { onEnded: vi.fn(), onLost: vi.fn() }
  let isCut = false
  let cutSocket = () => {}
  let swallow = () => {}
  let toSpoil = 0
  // Counted on arrival, and in both directions. The stump is no JSON, so whoever gets it can't
  // tell what was said.
  const carried = (data: unknown) => (toSpoil > 0 && toSpoil-- ? '{"id' : data)

  // `heard` is undefined for a page that begins and a number for one that returns;
  // `PageLines.join` turns away an unknown page that brings a number. Each new socket puts itself
  // behind `cutSocket` and `swallow`, so these act on the latest.
  const connect = (heard?: number) => {
    const near = Object.assign(new EventTarget(), { bufferedAmount: 0, send: vi.fn(), close: () => {} })
    const far = Object.assign(new EventEmitter(), {
      readyState: 1,
      send: vi.fn(),
      close: vi.fn(),
      // Ends both sides at once, whereas `close` has to travel and gets lost on a line that
      // swallows.
      terminate: () => end(1006),
    })
    let isOpen = !isCut
    let isConnecting = true
    // Looks again on arrival: what was under way when the line broke is lost.
    const later = (work: () => void) => setTimeout(() => isOpen && work(), 5)
    // A `readyState` of 3 means closed, which makes the host gather its messages instead of
    // sending them.
    const end = (code: number) => {
      isOpen = false
      far.readyState = 3
      near.dispatchEvent(Object.assign(new Event('close'), { code }))
      far.emit('close', code)
    }
    far.send.mockImplementation((data) =>
      later(() => near.dispatchEvent(new MessageEvent('message', { data: carried(data) }))),
    )
    near.send.mockImplementation((data) => {
      // As a socket of the browser does.
      if (isConnecting) throw new DOMException('Still in CONNECTING state.', 'InvalidStateError')
      later(() => far.emit('message', carried(data)))
    })
    far.close.mockImplementation((code = 1005) => later(() => end(code)))
    cutSocket = () => end(1006)
    // `readyState` stays 1 and no close is told, so the host goes on sending into nothing.
    swallow = () => {
      isOpen = false
    }
    // Not at once, so that the page can first listen to the socket it is about to get.
    if (isCut) setTimeout(cutSocket)
    else
      later(() => {
        // No `open` event is fired here: the first thing the page hears is what `join` sends, with
        // the proof.
        isConnecting = false
        lines.join(far as unknown as HostSocket, { page: 'one', proof: 'ours', heard })
      })
    return near as unknown as WebSocket
  }
  const line = lineOver({ ...ends, connect, isHost: (proof) => proof === 'ours', fetchTexts })
  return {
    host,
    lines,
    line,
    ...ends,
    /** What is said next arrives damaged. */
    spoil(count: number) {
      toSpoil = count
    },
    /** Nothing comes through any more, and nobody is told. */
    swallow: () => swallow(),
    cut(forMs: number) {
      // Set before the socket ends, in case the page connects again at once. When cuts overlap,
      // the first timer to fire lifts them: a `cut(0)` during a `cut(1500)` brings the network
      // back early.
      isCut = true
      cutSocket()
      setTimeout(() => {
        isCut = false
      }, forMs)
    },
  }
}

test('whatever breaks in between, each question is asked once and answered, and each event heard in its order', async () => {
  const { host, line, cut } = openPage()
  const asked: unknown[] = []
  host.handle(
    'terminal:write' as never,
    ((payload: number) => {
      asked.push(payload)
      host.broadcast('said' as never, payload as never)
      return payload * 2
    }) as never,
  )
  const heard: unknown[] = []
  line.listen('said', (payload) => heard.push(payload))

  const numbers = Array.from({ length: 700 }, (_, index) => index)
  const answers: Promise<unknown>[] = []
  // No answer is awaited here, so many questions can be open at once. Number 14, for example, cuts
  // the line for 1500 ms after 14 ms, number 21 for 0 ms after 21.
  for (const number of numbers) {
    answers.push(line.request('terminal:write', number))
    // At all moments between the sending and the confirmation of an answer, first often, then seldom, then not at all.
    if (number < 200 ? number % 7 === 0 : number < 500 && number % 60 === 0)
      setTimeout(() => cut(number % 3 === 0 ? 0 : 1500), number % 23)
    await vi.advanceTimersByTimeAsync(number % 11)
  }
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await Promise.all(answers)).toEqual(numbers.map((number) => number * 2))
  // The order counts as well: a repeated, a missing and an overtaking question would each show.
  expect(asked).toEqual(numbers)
  expect(heard).toEqual(numbers)
})

test('what takes long is done once, however often the line breaks before it is answered', async () => {
  const { host, line, cut } = openPage()
  const done: unknown[] = []
  host.handle(
    'terminal:write' as never,
    (async (seconds: number) => {
      // Noted at the start, so a second run would show even if its answer were dropped.
      done.push(seconds)
      await new Promise((ready) => setTimeout(ready, seconds * 1000))
      if (seconds === 20) throw new Error('Too late.')
      return seconds
    }) as never,
  )
  host.onNotice('told' as never, (payload) => void done.push(payload))
  await vi.advanceTimersByTimeAsync(100)
  const answers = Promise.allSettled([30, 0, 20, 3].map((seconds) => line.request('terminal:write', seconds)))
  line.notify('told', 'a notice')
  // The breaks begin 1, 2, 3 and 4 s after the asking. The work of 3 s is done 5 ms after the
  // third one begins, that of 20 and 30 s long after the last, which ends at 12 s.
  for (const forMs of [0, 1500, 0, 8000]) {
    await vi.advanceTimersByTimeAsync(1000)
    cut(forMs)
  }
  await vi.advanceTimersByTimeAsync(60_000)
  expect(done).toEqual([30, 0, 20, 3, 'a notice'])
  // A failure is an answer too: it reaches the page as one and doesn't make it ask again.
  expect((await answers).map((each) => ('value' in each ? each.value : each.status))).toEqual([
    30,
    0,
    'rejected',
    3,
  ])
})

test('a question that arrives damaged, and an answer as well, are said again', async () => {
  const { host, line, spoil } = openPage()
  const asked = vi.fn((payload: unknown) => payload)
  host.handle('terminal:write' as never, asked as never)
  // Lets the greeting of the line pass, so that the damage hits the question.
  await vi.advanceTimersByTimeAsync(100)
  spoil(1)
  const first = line.request('terminal:write', 1)
  await vi.advanceTimersByTimeAsync(2000)
  const second = line.request('terminal:write', 2)
  // The question arrives after 5 ms and its answer after 10, so damage that starts at 7 hits the
  // answer.
  setTimeout(() => spoil(1), 7)
  await vi.advanceTimersByTimeAsync(2000)
  expect(await Promise.all([first, second])).toEqual([1, 2])
  // The damaged question never got to the handler, and the damaged answer is sent again from what
  // the host has kept, without asking the handler anew.
  expect(asked).toHaveBeenCalledTimes(2)
})

test('a line that swallows everything is given up, and what was asked over it is asked over another', async () => {
  const { host, line, swallow } = openPage()
  const asked = vi.fn((payload: unknown) => payload)
  host.handle('terminal:write' as never, asked as never)
  await vi.advanceTimersByTimeAsync(100)
  swallow()
  const answer = line.request('terminal:write', 1)
  // No close event tells the page, so it has to conclude from the silence; the minute leaves time
  // for that and for a new socket.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await answer).toBe(1)
  expect(asked).toHaveBeenCalledOnce()
})

test('our own window does not outlive its line', () => {
  const { host } = hostForTests()
  const socket = Object.assign(new EventEmitter(), { readyState: 1, send: vi.fn() })
  // With `false` the time for returning is 0, so even a 1006, which is no farewell, makes the
  // window leave at once.
  new PageLines(host, false).join(socket as unknown as HostSocket, { page: 'one', proof: 'ours' })
  expect(host.windows).toHaveLength(1)
  socket.emit('close', 1006)
  expect(host.windows).toEqual([])
})

test('a page says that its line is down, but not for a moment; another page may take its place meanwhile', async () => {
  const { host, line, cut, onLost } = openPage()
  const changes: unknown[] = []
  line.listen('line:changed', (isDown) => changes.push(isDown))
  await vi.advanceTimersByTimeAsync(100)
  cut(500)
  await vi.advanceTimersByTimeAsync(5000)
  expect(changes).toEqual([])
  // An hour, looked at 10 s before its end and 10 s after it.
  cut(3600_000)
  await vi.advanceTimersByTimeAsync(3590_000)
  expect([changes, line.isDown?.(), host.windows[0]!.isAway]).toEqual([[true], true, true])
  await vi.advanceTimersByTimeAsync(20_000)
  expect([changes, host.windows[0]!.isAway]).toEqual([[true, false], false])

  cut(0)
  // Longer than the 24 hours a page may stay away. The window is still there because `join` has
  // cleared the timer that the break started.
  await vi.advanceTimersByTimeAsync(25 * 3600_000)
  expect(host.windows, 'who came back in time stays').toHaveLength(1)
  expect(changes, 'a short break after a long one is short').toEqual([true, false])

  cut(5000)
  // Without a socket the line is forgotten at once. The page then returns with a count under a
  // name that the host no longer knows, and is turned away.
  host.windows[0]!.leave()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(onLost).toHaveBeenCalledOnce()
})

test('a page that is often away hears everything, unless too much is said in one go', async () => {
  const { host, line, cut } = openPage()
  await vi.advanceTimersByTimeAsync(100)
  const heard = vi.fn()
  line.listen('said', heard)
  const say = (times: number) => {
    for (let time = 0; time < times; time++) host.broadcast('said' as never, long as never)
  }
  // One character less than the text that travels by ticket in the next test, so here the messages
  // carry their full length.
  const long = 'x'.repeat(longText - 1)
  // The host's own limit of 64 MiB, counted in texts of this size.
  const most = Math.floor((64 * 2 ** 20) / longText)
  // Half the limit a day makes about one and a half in three days. That goes well because each
  // return sets the host's count back to 0.
  for (let day = 1; day <= 3; day++) {
    cut(1000)
    say(Math.floor(most / 2))
    await vi.advanceTimersByTimeAsync(20_000)
    expect(heard).toHaveBeenCalledTimes(day * Math.floor(most / 2))
  }
  cut(1000)
  // With no return in between the limit is passed, and the window is gone before the clock has
  // moved.
  say(most + 1)
  expect(host.windows).toEqual([])
})

test('a long text that is still on its way when the line breaks is heard once, and all that followed it as well', async () => {
  const fetched: string[] = []
  const { host, lines, line, cut } = openPage(async (tickets) => {
    fetched.push(...tickets)
    // Outlasts both breaks below: when nothing has been heard yet, about 4.1 s have passed of
    // these 5.
    await new Promise((done) => setTimeout(done, 5000))
    return tickets.map(() => 'a long text')
  })
  await vi.advanceTimersByTimeAsync(100)
  const heard: unknown[] = []
  line.listen('said', (text) => heard.push(text))
  for (const text of ['x'.repeat(longText), 'short']) host.broadcast('said' as never, text as never)
  await vi.advanceTimersByTimeAsync(100)
  for (const text of ['during a break', 'during another']) {
    cut(500)
    host.broadcast('said' as never, text as never)
    await vi.advanceTimersByTimeAsync(2000)
  }
  expect(heard).toEqual([])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(heard).toEqual(['a long text', 'short', 'during a break', 'during another'])
  // A single ticket, so the breaks didn't have the text fetched again. The host let go of it when
  // the page confirmed the message.
  expect(
    fetched.map((ticket) => lines.text(ticket)?.length),
    'kept no longer',
  ).toEqual([undefined])
})

test('a host that ends says so, and whoever answers in its place hears nothing', async () => {
  const { lines, onEnded, line } = openPage()
  await vi.advanceTimersByTimeAsync(100)
  lines.close()
  await vi.advanceTimersByTimeAsync(10)
  expect(onEnded).toHaveBeenCalledOnce()
  // The WebSocket standard leaves the codes from 4000 on to applications.
  expect(hostEnded).toBeGreaterThan(4000)
  const stranger = vi.fn()
  // `connect` looks up `join` for each socket, so the page's next one meets this stranger, whose
  // proof `isHost` refuses. The request after it stays unanswered and is therefore not awaited.
  lines.join = (socket) => {
    socket.send(JSON.stringify({ heard: 0, proof: 'theirs' }))
    socket.on('message', stranger)
  }
  void line.request('save', 'a secret')
  await vi.advanceTimersByTimeAsync(20_000)
  expect(stranger).not.toHaveBeenCalled()
})
