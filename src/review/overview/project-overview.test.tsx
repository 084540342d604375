// @vitest-environment jsdom
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import { snapshotOf } from '../model/test/records'
import { ProjectOverview } from './project-overview'

test('of a project, the files of the pressed part are listed, as many as somebody asks for', async () => {
  await i18nReady
  // The graph draws what has a size.
  Object.defineProperties(HTMLElement.prototype, {
    offsetWidth: { configurable: true, value: 900 },
    offsetHeight: { configurable: true, value: 600 },
  })
  // Together with the two of the bank these are 72 files: more than the first page of 60, and
  // fewer than the 120 that one press on "Show more" allows.
  const shop = Array.from({ length: 70 }, (_, index) => `src/shop/part${index}.ts`)
  const paths = [...shop, 'src/bank/account.ts', 'src/bank/money.ts']
  const snapshot = snapshotOf(Object.fromEntries(paths.map((path) => [path, `${path}\n`])))
  const none = () => Object.fromEntries(paths.map((path): [string, string[]] => [path, []]))
  const graph = { dependencies: none(), dependents: none() }
  render(<ProjectOverview snapshot={snapshot} graph={graph} />)
  const listed = () => document.querySelectorAll('.kr-structure-files > li').length
  // The whole title has to match, so `src/bank` finds the part in the graph and not the buttons of
  // the files, whose titles are full paths.
  const part = (name: string) => screen.findByTitle(name, { selector: 'button' } as object)
  expect(listed()).toBe(60)
  fireEvent.click(screen.getByText('Show more'))
  expect(listed()).toBe(72)
  fireEvent.click(await part('src/bank'))
  expect(listed()).toBe(2)
  fireEvent.click(screen.getByText('Clear filter'))
  // Back to 60 and not 72, as each change of a filter starts again from the first page.
  expect(listed()).toBe(60)
  fireEvent.click(await part('src/shop'))
  fireEvent.change(screen.getByLabelText('Search files…'), { target: { value: 'PART6' } })
  // `part6` and `part60` to `part69`, whatever the case of the letters.
  expect(listed()).toBe(11)
  // A second press on the selected part takes the selection back, as does a press on the empty
  // ground of the graph below.
  fireEvent.click(await part('src/shop'))
  await waitFor(() => expect(screen.queryByText('Clear filter')).toBeNull())
  fireEvent.click(await part('src/bank'))
  fireEvent.click(document.querySelector('.react-flow__pane')!)
  expect(screen.queryByText('Clear filter')).toBeNull()
})
