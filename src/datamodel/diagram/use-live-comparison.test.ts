// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { DatabaseProfile } from '../../bridge/services/database'
import { captureCatalogSnapshot } from '../connections/catalog-snapshot'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import { useLiveComparison } from './use-live-comparison'

// Without a factory the functions of the module become mocks, which the test then gives an
// implementation.
vi.mock('../connections/catalog-snapshot')

test('a catalogue that comes late is compared with no other connection', async () => {
  // Holds the resolver of each read in the order of the calls, so the test decides when a
  // catalogue arrives.
  const finish: ((snapshot: object) => void)[] = []
  vi.mocked(captureCatalogSnapshot).mockImplementation(
    () => new Promise((resolve) => finish.push(resolve as never)),
  )
  const profiles = ['a', 'b'].map(
    (id): DatabaseProfile => ({ id, name: id, dialect: 'mysql', host: id, port: 1 }),
  )
  const connect = (activeProfileId: string) =>
    act(() => useDatabaseConnectionStore.setState({ profiles, activeProfileId, status: 'connected' }))
  connect('a')
  const { result } = renderHook(useLiveComparison)
  act(() => result.current.compare!())
  expect(result.current.isReading).toBe(true)
  // The change of profile aborts the read for 'a', though its promise is still open.
  connect('b')
  // Resolves after the abort, so the snapshot of 'a' must not show up under 'b'.
  await act(async () => finish[0]!({ profileId: 'a' }))
  expect(result.current.snapshot).toBeUndefined()
  act(() => result.current.compare!())
  await act(async () => finish[1]!({ profileId: 'b' }))
  expect(result.current.snapshot).toEqual({ profileId: 'b' })
})
