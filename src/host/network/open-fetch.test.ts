import { expect, test } from 'vitest'
import { echo, serve } from '../protocol/test/servers'
import { openFetch } from './open-fetch'

test('a key goes along to another page of its server, but not to another server of the same machine', async () => {
  const other = await serve(echo)
  const home = await serve((request, response) => {
    if (request.url === '/here') return echo(request, response)
    response.writeHead(302, { location: request.url === '/away' ? other : '/here' }).end()
  })
  const way = await openFetch(new URL(home))
  const keyAt = async (path: string) => {
    const answer = await way.fetch(home + path, { headers: { 'X-Api-Key': 'q7Rt9vBx2LmZ' } })
    return ((await answer.json()) as { headers: object }).headers
  }
  expect(await keyAt('/moved')).toHaveProperty('x-api-key', 'q7Rt9vBx2LmZ')
  expect(await keyAt('/away')).not.toHaveProperty('x-api-key')
  way.close()
})
