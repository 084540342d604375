// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, expect, test } from 'vitest'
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
