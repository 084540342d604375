/*
 * Checks how notifications of one source follow each other.
 */
import { expect, test } from 'vitest'
import { appToaster } from './app-toaster'

test('a notification takes the place of the last of its source, and is not lost while that one fades away', () => {
  const titles = () =>
    appToaster.getVisibleToasts().map((toast) => ('message' in toast ? 'fading' : toast.title))
  appToaster.create({ id: 'undo', title: 'One' })
  appToaster.create({ id: 'undo', title: 'Two' })
  expect(titles()).toEqual(['Two'])
  appToaster.dismiss()
  // "Two" still counts as visible while it fades, so "Three" gets an id of its own and stands
  // beside it.
  appToaster.create({ id: 'undo', title: 'Three' })
  expect(titles()).toEqual(['Three', 'fading'])
})
