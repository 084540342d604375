// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { persistenceErrorEvent, persistenceRestoredEvent, writeReporter } from './persistence-error'

test('the workspace hears once that something can not be written, and that all of it is written again', () => {
  // Reasons and the word 'restored' go into one list, so a single comparison checks their order as
  // well as their number.
  const heard: unknown[] = []
  window.addEventListener(persistenceErrorEvent, (event) => heard.push((event as CustomEvent).detail))
  window.addEventListener(persistenceRestoredEvent, () => heard.push('restored'))
  // Each call creates a writer with a symbol of its own, so a success of one does not clear the
  // other's failure.
  const [texts, requests] = [writeReporter(), writeReporter()]
  texts(false, 'The disk is full.')
  requests(false, 'The disk is full.')
  texts(false, 'The disk is full.')
  requests(true)
  expect(heard).toEqual(['The disk is full.'])
  texts(true)
  texts(true)
  expect(heard).toEqual(['The disk is full.', 'restored'])
})
