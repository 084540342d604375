// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { CredentialWish } from '../../request/model/credentials/credential-home'
import type { Variable } from '../../request/model/variables'
import { useVariablesStore } from '../variables/variables-store'
import {
  answerQuestion,
  askForCredentials,
  canGoHome,
  useCredentialQuestions,
  whileSending,
} from './credential-questions'

/**
 * Called anew for each look, since every change puts another list into the store.
 */
const waiting = useCredentialQuestions.getState

test('who asks the same gets the same answer, and a yes says nothing of whatever else is asked', async () => {
  const secrets = ['g', 'h'].map((id): Variable => {
    return { id, name: id, value: `a-live-key-${id}`, scope: 'globals', enabled: true, secret: true }
  })
  useVariablesStore.setState({ servers: [], variables: secrets })
  const foreign = secrets.map(({ id, name }) => ({ id, name }))
  const wish = (more: Partial<CredentialWish> = {}): CredentialWish => {
    return { documentId: 'shop', name: 'Shop', origin: 'https://pay.test', foreign: [foreign[0]!], ...more }
  }
  // The first two are alike and share one question. The others differ from them in the number of
  // secrets, the document, the origin or the secret's id, which makes five questions of six
  // wishes.
  const answers = [
    wish(),
    wish(),
    wish({ foreign }),
    wish({ documentId: 'game' }),
    wish({ origin: 'https://evil.test' }),
    wish({ foreign: [foreign[1]!] }),
  ].map((asked) => {
    const answer = vi.fn()
    void askForCredentials(asked).then(answer)
    return answer
  })
  expect(waiting()).toHaveLength(5)
  await answerQuestion(waiting()[0]!, 'send')
  await Promise.resolve()
  // The third wish also needs h, so it goes on waiting although its origin is allowed by now.
  expect(answers.map(({ mock }) => mock.calls)).toEqual([[[true]], [[true]], [], [], [], []])
  expect(await askForCredentials(wish()), 'it is remembered').toBe(true)
  expect(waiting()).toHaveLength(4)

  const [more, ...others] = waiting()
  await answerQuestion(more!, 'keep')
  // No request is registered here, so sending home comes down to a no.
  for (const other of others) await answerQuestion(other, 'send home')
  await Promise.resolve()
  expect(answers.slice(2).map(({ mock }) => mock.calls)).toEqual(Array(4).fill([[false]]))
  // A no leaves nothing behind: h is still not given to the shop, so the same wish waits again.
  void askForCredentials(wish({ foreign }))
  expect(waiting(), 'a no is asked again').toHaveLength(1)
})

test('a request whose user thinks about it is in no hurry, and goes home instead where it can', async () => {
  // The test before leaves a question in the store, which would otherwise be the first one here.
  useCredentialQuestions.setState([], true)
  const sender = (documentId: string, canGo = true) => ({
    documentId,
    onAsked: vi.fn(),
    onSentHome: canGo ? vi.fn() : undefined,
  })
  const [mine, stuck, others, done] = [sender('cafe'), sender('bar', false), sender('game'), sender('cafe')]
  for (const each of [mine, stuck, others]) whileSending(each)
  // Registered and stopped at once, so it must hear nothing although its document is the one that
  // asks.
  whileSending(done)()
  const wish: CredentialWish = { documentId: 'cafe', name: 'Cafe', origin: 'https://evil.test', foreign: [] }
  const answer = askForCredentials(wish)
  expect([mine, stuck, others, done].map(({ onAsked }) => onAsked.mock.calls.length)).toEqual([1, 0, 0, 0])
  // The second has a sender without a way home, and the third was led by a redirect, which can't
  // be sent elsewhere.
  expect(
    [wish, { ...wish, documentId: 'bar' }, { ...wish, ledBy: 'redirect' as const }].map(canGoHome),
  ).toEqual([true, false, false])
  // The promise resolves to false, because the request that asked must not go on to the foreign
  // server.
  await answerQuestion(waiting()[0]!, 'send home')
  expect([await answer, mine.onSentHome!.mock.calls.length, others.onSentHome!.mock.calls.length]).toEqual([
    false,
    1,
    0,
  ])
})
