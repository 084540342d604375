import { expect, test } from 'vitest'
import { type Followed, followText, type TakenBack } from './followed-text'
import type { ProposalState } from './pending-proposals'

const texts = ['none', 'one', 'two', 'three']
const proposals = ['a', 'b', 'c'].map((cardId, place) => ({
  cardId,
  diff: { base: texts[place], result: texts[place + 1], ops: [], seen: cardId },
  revision: { id: cardId, kind: 'apply', cardId },
})) as unknown as TakenBack[]

test('whoever undoes and redoes in the editor finds each proposal as its text has it', () => {
  let state = {
    spec: 'three',
    revisions: proposals.map(({ revision }) => revision),
    appliedDiffs: new Map(proposals.map(({ cardId, diff }) => [cardId, diff])),
    pending: new Map(),
  } as unknown as ProposalState
  let takenBack: readonly TakenBack[] = []
  const goTo = (spec: string) => {
    const followed: Followed | undefined = followText({ ...state, spec }, takenBack)
    if (followed) ({ state, takenBack } = followed)
    const names = (some: readonly TakenBack[] = []) => some.map(({ cardId }) => cardId).join('')
    return {
      undone: names(followed?.undone),
      redone: names(followed?.redone),
      applied: [...state.appliedDiffs.keys()].join(''),
      waiting: [...state.pending.keys()].toSorted().join(''),
    }
  }
  expect(goTo('three')).toMatchObject({ undone: '', applied: 'abc' })
  expect(goTo('two')).toEqual({ undone: 'c', redone: '', applied: 'ab', waiting: 'c' })
  expect(goTo('none')).toEqual({ undone: 'ab', redone: '', applied: '', waiting: 'abc' })
  expect(goTo('one')).toEqual({ undone: '', redone: 'a', applied: 'a', waiting: 'bc' })
  expect(goTo('something else')).toMatchObject({ undone: '', redone: '', applied: 'a' })
  expect(goTo('three')).toEqual({ undone: '', redone: 'bc', applied: 'abc', waiting: '' })
})
