import { expect, test } from 'vitest'
import { useRunHostChooser } from './run-host-chooser'

test('a second question answers the first with null', async () => {
  const { choose, finish } = useRunHostChooser.getState()
  const first = choose([], 'https://a.example')
  const second = choose([], '')
  expect(await first).toBeNull()
  finish('https://b.example')
  expect(await second).toBe('https://b.example')
  expect(useRunHostChooser.getState().request).toBeNull()
})
