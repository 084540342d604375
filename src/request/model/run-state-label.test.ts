import { expect, test } from 'vitest'
import { i18n } from '../../locales/i18n'
import { runStateLabel } from './run-state-label'

test.each([
  ['timed out', 'Timed out'],
  ['Complete · HTTP 204', 'Complete · HTTP 204'],
  ['Closed · 1000', 'Closed · 1000'],
  ['HTTP 200', 'HTTP 200'],
  ['Idle', ''],
  ['Paused', 'Paused'],
])('the state "%s" reads "%s"', (state, label) => expect(runStateLabel(state, i18n.t)).toBe(label))
