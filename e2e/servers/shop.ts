/*
 * Plays a small web shop for tests of API plans. It has an OpenAPI document, a finished plan and a
 * local server that fits both, except that orders fail with 500 until a test sets `isMended`. The
 * server reads `isMended` and `delayMs` from the returned object at each request, so a test can
 * change them while it runs.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'

/** What the shop says of itself; production is where no test may go. */
export const shopDocument = `openapi: 3.1.0
info: { title: Shop, version: '1' }
servers: [{ url: https://production.example.com/v1, description: Production }]
paths:
  /login: { post: { summary: Sign in, responses: { 200: { description: OK } } } }
  /orders: { post: { summary: Order something, responses: { 201: { description: Created } } } }
  /orders/{orderId}:
    parameters: [{ name: orderId, in: path, required: true, schema: { type: integer } }]
    get: { summary: One order, responses: { 200: { description: OK } } }
`

/**
 * The plan holds only the placeholder `{{password}}`, so this value has to come from elsewhere;
 * the token is taken from the answer to the login.
 */
export const shopPassword = 'swordfish-42'
export const shopToken = 'tok-9f8e7d6c5b4a'

/** A plan as a model writes it: sign in, order, read the order back. */
export const orderPlan = (item: string) => {
  // The first step extracts `{{token}}` and the second `{{orderId}}`, so the steps work only in
  // this order.
  const header = { Authorization: 'Bearer {{token}}' }
  const status = (value: number) => ({ assert: 'status', value })
  return {
    name: 'A customer can order',
    description: 'Signs in, orders something and reads the order back.',
    steps: [
      {
        ref: 'POST /login',
        request: {
          values: { body: { email: '{{email}}', password: '{{password}}' } },
          extract: [{ name: 'token', from: 'body', path: '$.token' }],
          assertions: [status(200)],
        },
      },
      {
        ref: 'POST /orders',
        request: {
          values: { header, body: { item, quantity: 2 } },
          extract: [{ name: 'orderId', from: 'body', path: '$.id' }],
          assertions: [status(201)],
        },
      },
      {
        ref: 'GET /orders/{orderId}',
        request: {
          values: { path: { orderId: '{{orderId}}' }, header },
          assertions: [status(200), { assert: 'jsonPath', path: '$.status', equals: 'open' }],
        },
      },
    ],
  }
}

/** A small shop that has to be mended before it takes orders. */
export async function startShop() {
  const server = createServer(async (request, response) => {
    let text = ''
    for await (const piece of request) text += piece
    const { method, url, headers } = request
    const body = text ? JSON.parse(text) : {}
    // Noted before the pause, so a test sees a request while its answer is still held back.
    // Without an email or item just the method and path remain, as in "GET /v1/orders/7".
    shop.heard.push([method, url, body.email ?? body.item].filter(Boolean).join(' '))
    await pause(shop.delayMs)
    const [status, answer] = answerTo(method!, url!, body, headers.authorization)
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
  })
  function answerTo(method: string, url: string, body: { password?: string }, authorization?: string) {
    if (url === '/v1/login') {
      return body.password === shopPassword
        ? ([200, { token: shopToken }] as const)
        : ([401, { error: 'Wrong password' }] as const)
    }
    // The login above is the one request that needs no token.
    if (authorization !== `Bearer ${shopToken}`) return [401, { error: 'Sign in first' }] as const
    // Any GET returns order 7, the id that ordering hands out, so the plan can read back what it
    // ordered. Every other method counts as an order.
    if (method === 'GET') return [200, { id: 7, status: 'open' }] as const
    return shop.isMended ? ([201, { id: 7 }] as const) : ([500, { error: 'No column "quantity"' }] as const)
  }
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // The handler above mentions `shop` earlier in the text, but uses it only when a request comes,
  // and by then it is set.
  const shop = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    /** The requests: "POST /v1/orders tea". */
    heard: [] as string[],
    isMended: false,
    /** Before each answer. */
    delayMs: 0,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
  return shop
}
