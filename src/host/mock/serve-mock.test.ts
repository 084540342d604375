/*
 * Ties the life of mocks to the host, using a keeper that can only stop.
 */
import { expect, test, vi } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import type { MockKeeper } from './mock-line'
import { serveMock } from './serve-mock'

test('mocks outlive the page that has started them, and end with the program', async () => {
  const { host } = hostForTests()
  const stop = vi.fn(async () => {})
  serveMock(host, () => ({ stop }) as Partial<MockKeeper> as MockKeeper)
  host.connect(() => {}).leave()
  expect(stop).not.toHaveBeenCalled()
  await host.shutdown()
  // Called without an id, which means all mocks and not one.
  expect(stop).toHaveBeenCalledExactlyOnceWith()
})
