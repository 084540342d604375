// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { ModuleCarousel } from './module-carousel'

test('a part of a change is chosen by one press, on any page, and given up by another', async () => {
  await i18nReady
  // With the three columns the component starts with, five modules make two pages, and the second
  // holds d and e.
  const modules = ['a', 'b', 'c', 'd', 'e'].map((name) => ({ name, files: 1, lines: 2 }))
  let chosen = ''
  function Parts() {
    const [selected, select] = useState('')
    // Copies the state out on each render, so that the loop below can compare it.
    chosen = selected
    return <ModuleCarousel {...{ modules, selected }} lines={10} onSelect={select} />
  }
  render(<Parts />)
  fireEvent.click(screen.getByLabelText('Next modules'))
  expect(screen.queryByText('a')).toBeNull()
  // The second press on d gives the choice up, for a selected card hands over an empty name.
  for (const [name, expected] of [
    ['e', 'e'],
    ['d', 'd'],
    ['d', ''],
  ] as const) {
    fireEvent.click(screen.getByText(name))
    expect(chosen).toBe(expected)
  }
})
