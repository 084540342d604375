// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Services } from '../../bridge/services'
import type { DatabaseProfile, ProfileWithPassword } from '../../bridge/services/database'
import '../../locales/i18n'
import { ConnectionDialog } from './connection-dialog'
import { connectionFormDefaults } from './connection-form'
import { ConnectionsManagerDialog } from './connections-manager-dialog'
import { useDatabaseConnectionStore } from './database-connection-store'

const old: DatabaseProfile = { id: 'old', name: 'Shop', dialect: 'mysql', host: 'old.example', port: 3306 }
let profiles: DatabaseProfile[]
let isInKeyStore: boolean
const saved = vi.fn<(profile: ProfileWithPassword) => void>()
const connectedTo = vi.fn<(id: string) => void>()

beforeEach(() => {
  // Of no use without a layout, and missing there.
  Element.prototype.scrollIntoView = () => {}
  profiles = [old]
  isInKeyStore = true
  const host: Partial<Services['databaseApi']> = {
    vault: async () => ({ success: true, isInKeyStore }),
    listProfiles: async () => ({ success: true, profiles }),
    saveProfile: async (given) => {
      saved(given)
      if (given.id && !profiles.some(({ id }) => id === given.id))
        return { success: false, error: 'Deleted.' }
      const profile = { ...given, id: given.id ?? 'new' }
      profiles = [...profiles.filter(({ id }) => id !== profile.id), profile]
      return { success: true, profile }
    },
    deleteProfile: async (id) => {
      profiles = profiles.filter((profile) => profile.id !== id)
      return { success: true }
    },
    listTables: async (id) => {
      connectedTo(id)
      return { success: true, tables: [] }
    },
  }
  window.databaseApi = host as Services['databaseApi']
})
afterEach(() => {
  cleanup()
  vi.clearAllMocks()
  useDatabaseConnectionStore.setState(useDatabaseConnectionStore.getInitialState())
})

const button = (name: string) => screen.findByRole('button', { name })
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)

test('a new connection is the one that opens, also where another one has its name', async () => {
  const user = userEvent.setup()
  render(<ConnectionsManagerDialog onClose={() => {}} />)
  await screen.findByText('old.example:3306')
  await user.click(await button('New connection'))
  await user.type(field('Name'), 'Shop')
  await user.clear(field('Host'))
  await user.clear(field('Port'))
  await user.type(field('Password'), ' s3cret ')
  await user.click(await button('Save & connect'))
  await screen.findByText('Host is required.')
  await user.type(field('Host'), 'mysql://root:s3cret@new.example/shop')
  await user.click(await button('Save & connect'))
  await screen.findByText(/^The host is only a name/)
  await user.clear(field('Host'))
  await user.type(field('Host'), 'new.example')
  await user.selectOptions(field('TLS'), 'required')
  await user.click(screen.getByRole('switch'))
  await user.click(await button('Save & connect'))
  await screen.findByText('connected')
  expect(saved.mock.calls).toEqual([
    [
      expect.objectContaining({
        name: 'Shop',
        host: 'new.example',
        port: 3306,
        user: 'root',
        password: ' s3cret ',
        tls: 'required',
        trustServerCertificate: true,
      }),
    ],
  ])
  expect(connectedTo.mock.calls).toEqual([['new']])
})

test('another dialect brings its port and takes what only the first one has', async () => {
  const user = userEvent.setup()
  profiles = [{ ...old, port: 3307, caPath: '/ca.pem', trustServerCertificate: true }]
  render(<ConnectionsManagerDialog onClose={() => {}} />)
  await user.click(await button('Edit Shop'))
  expect([field('Port').value, field('Password').value]).toEqual(['3307', ''])
  await user.selectOptions(field('Dialect'), 'Oracle')
  expect([field('Port').value, field('Wallet directory (optional)').value]).toEqual(['1521', ''])
  await user.click(await button('Save & connect'))
  await screen.findByText('connected')
  expect(saved).toHaveBeenCalledWith(
    expect.objectContaining({
      id: 'old',
      dialect: 'oracle',
      password: '',
      caPath: '',
      trustServerCertificate: false,
    }),
  )
})

test('a connection that was deleted while it is edited is saved as a new one, and the user knows', async () => {
  const user = userEvent.setup()
  render(<ConnectionsManagerDialog onClose={() => {}} />)
  await user.click(await button('Edit Shop'))
  profiles = []
  await user.click(await button('Save & connect'))
  await screen.findByText('Deleted.')
  await screen.findByText('New database connection')
  await user.type(screen.getByPlaceholderText('Password'), 's3cret')
  await user.click(await button('Save & connect'))
  await screen.findByText('connected')
  expect(profiles).toMatchObject([{ id: 'new', name: 'Shop', host: 'old.example' }])
})

test('a saved connection stays protected; a test tells of what was tested; who cancels a save stays where they were', async () => {
  const user = userEvent.setup()
  const guarded = { tls: 'required', caPath: '/ca.pem' } as const
  profiles = [{ ...old, ...guarded }]
  const testConnection = vi.fn(async () => ({ success: true, serverVersion: '9.1' }))
  Object.assign(window.databaseApi!, { testConnection })
  render(<ConnectionsManagerDialog onClose={() => {}} />)
  await user.click(await button('Edit Shop'))
  await user.click(await button('Test connection'))
  await screen.findByText(/9\.1/)
  expect(testConnection).toHaveBeenCalledWith(expect.objectContaining(guarded))
  await user.type(field('Host'), 'x')
  expect(screen.queryByText(/9\.1/)).toBeNull()

  const { saveProfile } = window.databaseApi!
  let finish = () => {}
  const slow: typeof saveProfile = async (given) => {
    await new Promise<void>((resolve) => (finish = resolve))
    return saveProfile(given)
  }
  Object.assign(window.databaseApi!, { saveProfile: slow })
  await user.click(await button('Save & connect'))
  await user.click(await button('Cancel'))
  await act(async () => finish())
  await screen.findByText('old.examplex:3306')
  expect(connectedTo).not.toHaveBeenCalled()
})

test.each([
  [true, 'Database credentials are protected using your operating system’s secure storage.'],
  [false, /their key lies in a file that only you can read/],
])('the form says what protects a password (in a key store: %s)', async (isThere, text) => {
  isInKeyStore = isThere
  render(<ConnectionDialog initial={connectionFormDefaults} onClose={() => {}} onSaved={() => {}} />)
  await screen.findByText(text)
})

test('a second press deletes, but not another connection', async () => {
  const user = userEvent.setup()
  const other = { ...old, id: 'other', name: 'Other' }
  profiles = [old, other]
  render(<ConnectionsManagerDialog onClose={() => {}} />)
  await user.click(await button('Delete Shop'))
  await user.click(await button('Delete Other'))
  expect(profiles).toEqual([old, other])
  await user.click(screen.getAllByRole('button', { name: 'Connect' })[1]!)
  await screen.findByText('connected')
  expect(connectedTo.mock.calls).toEqual([['other']])
  await user.click(await button('Delete Other'))
  await user.click(await button('Confirm'))
  ;(await button('Delete Shop')).focus()
  await user.keyboard('{Enter}')
  expect(profiles).toEqual([old])
  await user.keyboard('{Enter}')
  await screen.findByText('No connections yet')
})

test('each prepared connection opens the form once', async () => {
  const user = userEvent.setup()
  const form = {
    name: 'Drafted',
    dialect: 'mysql',
    host: 'a',
    port: '1',
    user: '',
    database: '',
    password: 'b',
  } as const
  const onDraftHandled = vi.fn()
  const manager = (nonce: number) => (
    <ConnectionsManagerDialog
      autoCreate={{ nonce, form }}
      onDraftHandled={onDraftHandled}
      onClose={() => {}}
    />
  )
  const { rerender } = render(manager(1))
  expect([field('Name').value, field('Password').value]).toEqual(['Drafted', ''])
  await user.click(await button('Cancel'))
  await screen.findByText('Database connections')
  expect(onDraftHandled).toHaveBeenCalledOnce()
  rerender(manager(2))
  expect(field('Name').value).toBe('Drafted')
})
