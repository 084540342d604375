/*
 * Pins how a run's state and status text pick a tone together: the state is looked at first, so a
 * 404 that was stopped stays neutral.
 */
import { expect, test } from 'vitest'
import { statusTone } from './status-tone'

test.each([
  ['200 OK', undefined, 'success'],
  ['302 Found', undefined, 'neutral'],
  ['404 Not Found', undefined, 'danger'],
  ['Complete', undefined, 'neutral'],
  ['200 OK', 'Failed', 'danger'],
  ['Verbinden', 'Connecting', 'info'],
  ['Closed · 1000', 'Closed · 1000', 'neutral'],
  ['404 Not Found', 'Stopped', 'neutral'],
  ['HTTP 200', 'HTTP 200', 'success'],
])('"%s" while %s looks like %s', (text, state, tone) => expect(statusTone(state, text)).toBe(tone))
