/*
 * Checks the host and port that a gRPC call gets from a server URL: 443 for https, 80 for http, or
 * the port given, with the path dropped.
 */
import { expect, test } from 'vitest'
import { callContext } from './operation-call'

test.each([
  ['https://rpc.test', 'rpc.test:443'],
  ['http://rpc.test', 'rpc.test:80'],
  ['http://rpc.test:50051/x', 'rpc.test:50051'],
])('a gRPC call that is to go to %s is for %s', (serverUrl, expected) => {
  const document = {
    paths: { '/x': { post: { 'x-grpc': { address: 'old.test:1', service: 'S', method: 'M' } } } },
  }
  const { context } = callContext({ document, place: { path: '/x', method: 'post' }, serverUrl }, String)
  expect(context.request.url).toBe(expected)
})
