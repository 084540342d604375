import { expect, test, vi } from 'vitest'
import { homeFor } from '../protocol/test/open-protocol'
import { CredentialGuard } from './credential-guard'

const leaving = (url: string) => ({ url, header: [{ key: 'Authorization', value: 'Bearer q7Rt9vBx2LmZ4k' }] })

test('a credential waits for its user, who is asked once for each server', async () => {
  const home = homeFor('shop', { origins: ['https://shop.test'] })
  const grant = vi.fn(async ({ origin }: { origin?: string }) => origin === 'https://pay.test')
  const guard = new CredentialGuard(home, grant)
  await guard.letPass(leaving('https://shop.test/a'))
  expect(grant).not.toHaveBeenCalled()

  const asked = [1, 2].map((page) => guard.letPass(leaving(`https://other.test/${page}`), 'redirect'))
  for (const refused of asked) await expect(refused).rejects.toThrow('other.test gets no credentials of shop')
  expect(grant.mock.calls).toEqual([
    [expect.objectContaining({ origin: 'https://other.test', ledBy: 'redirect' })],
  ])

  await guard.letPass(leaving('https://pay.test/'))
  await guard.letPass(leaving('https://pay.test/again'))
  expect(grant).toHaveBeenCalledTimes(2)
  await expect(guard.letPass(leaving('https://other.test/'))).rejects.toThrow('Nothing was sent')
})

test('a secret of somebody else may be used once its user has said so, and no other', async () => {
  const foreign = ['one', 'two'].map((name) => ({ id: name, name, value: `${name}-q7Rt9vBx2LmZ` }))
  const guard = new CredentialGuard(
    homeFor('shop', { origins: ['https://shop.test'], foreign }),
    async (wish) => wish.foreign.every(({ name }) => name === 'one'),
  )
  const using = (name: string) =>
    guard.letPass({ url: 'https://shop.test/', header: [], text: `{"a":"${name}-q7Rt9vBx2LmZ"}` })
  await using('one')
  expect(guard.foreign.map(({ name }) => name)).toEqual(['two'])
  await expect(using('two')).rejects.toThrow('shop may not use two')
})
