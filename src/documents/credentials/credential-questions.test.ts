// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { CredentialWish } from '../../request/model/credentials/credential-home'
import type { Variable } from '../../request/model/variables'
import { useVariablesStore } from '../variables/variables-store'
import { answerQuestion, askForCredentials, useCredentialQuestions } from './credential-questions'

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
  const answers = [
    wish(),
    wish(),
    wish({ foreign }),
    wish({ documentId: 'game' }),
    wish({ origin: 'https://evil.test' }),
  ].map((asked) => {
    const answer = vi.fn()
    void askForCredentials(asked).then(answer)
    return answer
  })
  expect(waiting()).toHaveLength(4)
  await answerQuestion(waiting()[0]!, 'send')
  await Promise.resolve()
  expect(answers.map(({ mock }) => mock.calls)).toEqual([[[true]], [[true]], [], [], []])
  expect(await askForCredentials(wish()), 'it is remembered').toBe(true)
  expect(waiting()).toHaveLength(3)

  const [more, ...others] = waiting()
  await answerQuestion(more!, 'keep')
  for (const other of others) await answerQuestion(other, 'send home')
  await Promise.resolve()
  expect(answers.slice(2).map(({ mock }) => mock.calls)).toEqual([[[false]], [[false]], [[false]]])
  void askForCredentials(wish({ foreign }))
  expect(waiting(), 'a no is asked again').toHaveLength(1)
})
