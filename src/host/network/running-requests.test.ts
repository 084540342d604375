import { expect, test } from 'vitest'
import { requestUnderWay, stopRequest } from './running-requests'

test('a request that is sent again under its old name can be stopped, however late the first one ends', () => {
  const first = requestUnderWay('one')
  stopRequest('one')
  const second = requestUnderWay('one')
  first.over()
  expect([first.signal.aborted, second.signal.aborted]).toEqual([true, false])
  stopRequest('one')
  expect(second.signal.aborted).toBe(true)
  second.over()
  stopRequest('one')
})
