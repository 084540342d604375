import { expect } from 'vitest'
import judged from '../en/judged.json'
import said from '../en/said.json'
import { sayerOf } from '../our-sentences'

const inOtherWords = sayerOf({ said, judged })

/** A sentence of our own that comes in English is shown in all languages. */
export const expectSaid = (sentence: string): void =>
  expect(
    inOtherWords(sentence, () => 'known'),
    `src/locales/en/said.json lacks "${sentence}"`,
  ).toBe('known')
