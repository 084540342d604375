// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, expect, test, vi } from 'vitest'
import '../../locales/i18n'
import { environmentsFor } from '../../request/model/server-rows'
import { useVariablesStore } from '../variables/variables-store'
import { EnvironmentDialogHost } from './environment-dialog-host'
import { EnvironmentSelect } from './environment-select'

afterEach(cleanup)

function Page() {
  const variables = useVariablesStore()
  const { servers, activeServerId } = environmentsFor('a', variables)
  return (
    <MemoryRouter>
      <EnvironmentSelect common={{ servers, value: activeServerId, onSelect: variables.setActiveServerId }} />
      <EnvironmentDialogHost />
    </MemoryRouter>
  )
}

const list = () => screen.findByRole('button', { name: /^Environments/ })

test('a new environment begins in the list, is used at once and wants its name', async () => {
  useVariablesStore.setState({ servers: [], variables: [], activeServerId: '' })
  render(<Page />)
  await userEvent.click(await list())
  await userEvent.click(await screen.findByRole('menuitem', { name: 'New environment' }))
  await expect.poll(() => document.activeElement).toBe(await screen.findByLabelText('Name'))
  await userEvent.keyboard('Staging{Enter}')
  const { servers, activeServerId } = useVariablesStore.getState()
  expect(servers).toMatchObject([{ id: activeServerId, name: 'Staging' }])
})

test('an environment is imported from the list, and used at once', async () => {
  useVariablesStore.setState({ servers: [], variables: [], activeServerId: '' })
  render(<Page />)
  const text = JSON.stringify({
    name: 'Old tool',
    _postman_variable_scope: 'environment',
    values: [{ key: 'token', value: 'a', enabled: true }],
  })
  const file = new File([text], 'old.json', { type: 'application/json' })
  await userEvent.upload(document.querySelector<HTMLInputElement>('input[type=file]')!, file)
  await expect.poll(async () => (await list()).textContent).toBe('Old tool')
})

test('a server that is chosen for one request is not that of all, and the other way round', async () => {
  const servers = ['Local', 'Live'].map((name) => ({ id: name, name, url: `https://${name}.test` }))
  const [common, own] = [vi.fn(), vi.fn()]
  render(
    <MemoryRouter>
      <EnvironmentSelect
        common={{ servers, value: 'Local', onSelect: common }}
        own={{ servers, value: 'Local', onSelect: own }}
      />
    </MemoryRouter>,
  )
  for (const place of [0, 1]) {
    fireEvent.click(screen.getAllByRole('button')[0]!)
    fireEvent.click((await screen.findAllByText('Live', { selector: '[role="menuitemradio"] *' }))[place]!)
  }
  await expect.poll(() => [common.mock.calls, own.mock.calls]).toEqual([[['Live']], [['Live']]])
})
