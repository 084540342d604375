/*
 * Checks whose cookies a script may reach, which servers get a cookie back, and how a typed Cookie
 * header merges with kept ones. Each test fills a fresh jar through `keep`, as an answer's headers
 * would, and reads it back through the other methods.
 */
import { expect, test } from 'vitest'
import { Cookies } from './cookies'

test.each([
  ['shop.test', 'shop.test', true],
  ['api.shop.test', 'shop.test', true],
  ['myshop.test', 'shop.test', false],
  ['shop.test', 'api.shop.test', false],
])('a script of a request to %s reaches the cookies of %s: %s', async (host, domain, reaches) => {
  const cookies = new Cookies()
  await cookies.keep(`https://${domain}/`, [{ key: 'Set-Cookie', value: 'session=1; Path=/' }])
  // `serve` reports a refusal through its callback instead of rejecting, so this resolves to the
  // callback's arguments: `[null, found]` or `[message]`.
  const ask = (method: string, ...args: unknown[]) =>
    new Promise<unknown>(
      (done) => void cookies.serve(`https://${host}/`, method, args, (...said) => done(said)),
    )
  const refused = [expect.stringContaining('only the cookies of the server')]
  expect(await ask('findCookies', domain, '/')).toEqual(
    reaches ? [null, [expect.objectContaining({ value: '1' })]] : refused,
  )
  const changed = { key: 'session', value: 'stolen', domain, path: '/' }
  const [cookie] = await cookies.all()
  await ask('updateCookie', cookie, { ...cookie, ...changed })
  await ask('removeCookies', domain, '/')
  // Where the host is refused, neither the update nor the removal may touch the one cookie.
  expect(await cookies.all()).toHaveLength(reaches ? 0 : 1)
  // Every object has a `constructor`, so only the list of permitted names stops this call, even
  // for the server's own domain.
  expect(await ask('constructor', domain)).toEqual(refused)
})

test('a sealed cookie stays off open lines, and a server sets none for others', async () => {
  const cookies = new Cookies()
  await cookies.keep('https://api.shop.test/a', [
    { key: 'Set-Cookie', value: 'mine=1; Secure; Path=/' },
    { key: 'set-cookie', value: 'theirs=1; Domain=other.test' },
    { key: 'Set-Cookie', value: 'all=1; Domain=shop.test; Path=/' },
  ])
  expect(await cookies.keptFor('https://api.shop.test/')).toEqual({ mine: '1', all: '1' })
  // `mine` is Secure, so plain http doesn't get it; without a Domain it also stays with
  // api.shop.test alone.
  expect(await cookies.keptFor('http://api.shop.test/')).toEqual({ all: '1' })
  expect(await cookies.keptFor('https://shop.test/')).toEqual({ all: '1' })
  expect(await cookies.keptFor('https://other.test/')).toBeUndefined()
  const again = new Cookies(await cookies.all())
  expect(await again.addTo('https://api.shop.test/', [{ key: 'cookie', value: 'all=2' }])).toEqual([
    { key: 'Cookie', value: 'all=2; mine=1' },
  ])
})

test('what a request says of a cookie wins over what is kept, wherever it stands among others', async () => {
  const cookies = new Cookies()
  const kept = ['session=kept; Path=/', 'theme=dark; Path=/'].map((value) => ({ key: 'Set-Cookie', value }))
  await cookies.keep('https://a.test/', kept)
  // The missing blank before `b=2` must not hide that pair; `session=kept` gives way, and only
  // `theme` is appended.
  expect(
    await cookies.addTo('https://a.test/', [{ key: 'Cookie', value: 'a=1; session=typed;b=2' }]),
  ).toEqual([{ key: 'Cookie', value: 'a=1; session=typed; b=2; theme=dark' }])
})
