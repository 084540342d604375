// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { RunnerDefaults, type RunnerSettings } from '../model/runner-settings'
import { RequestSettings } from './request-settings'

// Takes the stubbed `protocolApi` away again, so that a later test does not start out as a desktop
// one.
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

test('each setting has a control that changes it, and nothing else', async () => {
  // An empty object is enough: the component only asks whether it is defined, and without it
  // several controls would be disabled.
  vi.stubGlobal('protocolApi', {})
  const changed: string[] = []
  const numbers = new Set<unknown>()
  // The rendered value stays at the defaults, so each report differs from them by one edit alone.
  // A control that changed two settings would be noted as `a and b` and fail the comparison below.
  const note = (settings: RunnerSettings) => {
    const names = Object.keys(settings) as (keyof RunnerSettings)[]
    const edited = names.filter((name) => settings[name] !== RunnerDefaults[name])
    changed.push(edited.join(' and '))
    for (const name of edited) if (typeof settings[name] === 'number') numbers.add(settings[name])
  }
  render(<RequestSettings value={RunnerDefaults} onChange={note} protocol="sse" />)
  for (const field of screen.getAllByRole('spinbutton')) fireEvent.change(field, { target: { value: '7' } })
  for (const toggle of screen.getAllByRole('switch')) fireEvent.click(toggle)
  for (const choice of screen.getAllByRole('combobox')) {
    choice.focus()
    await userEvent.keyboard('{ArrowRight}')
  }
  // Sorted lists also catch a setting reported twice or not at all.
  expect(changed.sort()).toEqual(Object.keys(RunnerDefaults).sort())
  // The size of an answer is told in megabytes.
  expect(numbers).toEqual(new Set([7, 7 * 2 ** 20]))
})
