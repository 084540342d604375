// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { lazy } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChunkErrorBoundary } from './chunk-error-boundary'
import { isChunkLoadError } from './chunk-reload'

const reload = vi.fn()
const fetch = vi.fn()

beforeEach(() => {
  // The whole object is replaced, since jsdom doesn't let `reload` alone be overridden.
  vi.stubGlobal('location', { reload })
  // By default the server can be reached. A test takes the line down for a single request with
  // `mockRejectedValueOnce`, after which this answer holds again.
  vi.stubGlobal('fetch', fetch.mockResolvedValue({ status: 200 }))
  // React logs errors that a boundary catches, which would clutter the output of tests that expect
  // them.
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // Made once for all tests here, so its count would otherwise run on into the next one.
  reload.mockClear()
  // What was remembered of a reload has to go, or the next test's first failure would be taken for
  // a repeated one.
  sessionStorage.clear()
})

// Anything can be thrown, so strings, plain objects and undefined are tried too. A bare "Failed to
// fetch" is false: an ordinary request fails with the same words, and only the mention of a module
// tells them apart.
test.each([
  [new Error('Loading chunk 17 failed.'), true],
  ['loading css chunk settings failed', true],
  [{ name: 'ChunkLoadError' }, true],
  [new TypeError('Failed to fetch dynamically imported module: http://localhost/a.js'), true],
  [new TypeError('Failed to fetch'), false],
  [undefined, false],
])('%s: a failed load of code is %s', (failure, expected) => {
  expect(isChunkLoadError(failure)).toBe(expected)
})

/** Opens the part as a freshly loaded page would. */
function open(load: () => Promise<{ default: () => string }>) {
  // Takes down the tree but leaves `sessionStorage` alone, just as a reload of the page does.
  cleanup()
  // Made anew for each opening, because a lazy component keeps its first outcome and would never
  // call `load` again.
  const Part = lazy(load)
  render(
    <ChunkErrorBoundary scope="tool" loading="Loading">
      <Part />
    </ChunkErrorBoundary>,
  )
}
/**
 * Far more than the second that `vi.waitFor` allows by default.
 */
const patience = { timeout: 10_000 }
const reloads = (times: number) => vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(times), patience)
const missing = () => Promise.reject(new Error('Importing a module script failed.'))

test('a missing part reloads the page once, however late it fails, until it has shown itself', async () => {
  open(missing)
  await screen.findByText('Updating to the latest version…')
  await reloads(1)

  // The second failure in a row doesn't reload by itself, which would go on forever with a part
  // that stays missing; it offers a button.
  open(missing)
  const button = await screen.findByRole('button', { name: 'Reload' })
  expect(reload).toHaveBeenCalledTimes(1)
  await userEvent.click(button)
  await reloads(2)

  // After a reload by hand, the next failure may reload the page by itself again.
  open(missing)
  await screen.findByText('Updating to the latest version…')
  await reloads(3)
  // A part that has shown itself has the same effect, so the failure after it reloads once more.
  open(async () => ({ default: () => 'Tool' }))
  await screen.findByText('Tool')
  open(missing)
  await screen.findByText('Updating to the latest version…')
  await reloads(4)
})

test('while the line is down the page stays, and loads anew only for a part that is still wanted', async () => {
  fetch.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  open(missing)
  await screen.findByText('The connection to Korrindal is interrupted')
  expect(reload).not.toHaveBeenCalled()
  // Only the first request was refused; the reload follows once a later one gets through.
  await reloads(1)

  // Without this, the failure below would count as the second after the reload above.
  sessionStorage.clear()
  fetch.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  open(missing)
  await screen.findByText('The connection to Korrindal is interrupted')
  // Nobody wants the part any more, so the count has to stay at 1 although the line is back.
  cleanup()
  await vi.waitFor(() => expect(sessionStorage).toHaveLength(0), patience)
  expect(reload).toHaveBeenCalledTimes(1)
})

test('any other failure stays on its card, or on the one of the caller', async () => {
  const Broken = () => {
    throw new Error('Unknown value')
  }
  render(
    <ChunkErrorBoundary scope="tool">
      <Broken />
    </ChunkErrorBoundary>,
  )
  expect(screen.getByRole('alert').textContent).toContain('Unknown value')
  // The first card is still on the page, so the text below is matched in full, with its prefix.
  render(
    <ChunkErrorBoundary scope="tool" fallback={(_, message) => `Own card: ${message}`}>
      <Broken />
    </ChunkErrorBoundary>,
  )
  expect(screen.getByText('Own card: Unknown value')).toBeTruthy()
  expect(reload).not.toHaveBeenCalled()
})

test('what fails over the text that it shows comes back with the next one', () => {
  const Shown = ({ value }: { value: unknown }) => `It says ${value}`
  const part = (value: unknown) => (
    <ChunkErrorBoundary scope="tool" shows={value}>
      <Shown value={value} />
    </ChunkErrorBoundary>
  )
  const { rerender } = render(part('one'))
  // `toString` isn't callable here and the inherited `valueOf` returns the object itself, so the
  // template string throws a TypeError while rendering.
  rerender(part({ toString: 1 }))
  expect(screen.getByRole('alert').textContent).toContain("can't be shown")
  // No button is needed, since the next value of `shows` brings the part back.
  expect(screen.queryByRole('button')).toBeNull()
  rerender(part('two'))
  expect(screen.getByText('It says two')).toBeTruthy()
})
