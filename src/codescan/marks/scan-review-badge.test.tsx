// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { ScanReviewBadge } from './scan-review-badge'

// The badge loads the dialog lazily, which needs a default export. This one closes itself on a
// click.
vi.mock('./scan-issue-dialog', () => ({
  default: ({ path, onClose }: { path: string; onClose: () => void }) => (
    <button type="button" onClick={onClose}>{`About ${path}`}</button>
  ),
}))

test('a badge opens what is known of its operation, as often as somebody wants to read it', async () => {
  await i18nReady
  const badge = (path: string, status?: string) => (
    <ScanReviewBadge documentId="shop" method="get" path={path} status={status} />
  )
  render(
    [badge('/plain'), badge('/cats', 'complete'), badge('/dogs', 'gaps')].map((each, at) => (
      <p key={at}>{each}</p>
    )),
  )
  // Three badges are rendered, but `/plain` has no status and so no button.
  expect(screen.getAllByRole('button')).toHaveLength(2)
  // The second round proves that closing resets the badge. Index 1 is `/dogs`, and waiting for the
  // text to vanish keeps the rounds apart.
  for (const _ of ['once', 'and again']) {
    fireEvent.click(screen.getAllByRole('button')[1]!)
    fireEvent.click(await screen.findByText('About /dogs'))
    await waitFor(() => expect(screen.queryByText(/^About/)).toBeNull())
  }
})
