/*
 * Runs discovery from a window's question to its answer, against local GraphQL, gRPC and HTTP
 * servers or against .proto files on disk. Each test opens a window on a host of its own, which
 * settles when the test finishes. The gRPC tests by reflection and by files share one expected
 * description, since the source of a definition must not change the result. The rest covers
 * redirects, broken definitions, trust in certificates and the choice of files.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startGraphqlServer } from '../../../e2e/servers/graphql'
import { protoFolder, startGrpcServer } from '../../../e2e/servers/grpc'
import { selfSigned } from '../../../e2e/servers/identity'
import type { DiscoverOptions } from '../../bridge/services/discovery'
import { homeFor } from '../protocol/test/open-protocol'
import { serve } from '../protocol/test/servers'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveLiveProtocols } from './serve-live-protocols'

/**
 * Joins the host's tools with those of one window and adds a shorthand for discovery. Live
 * protocols have to be served before the window asks for anything.
 */
function openWindow() {
  const tools = hostForTests()
  serveLiveProtocols(tools.host)
  onTestFinished(() => tools.host.settle())
  const window = windowOf(tools.host)
  return {
    ...tools,
    ...window,
    discover: (options: DiscoverOptions) => window.ask('protocol:discover', options),
  }
}

test('GraphQL: the schema that the server describes, or its own complaint', async () => {
  const server = await startGraphqlServer()
  onTestFinished(server.close)
  const { discover } = openWindow()
  const { discovery } = await discover({
    protocol: 'graphql',
    endpoint: server.endpoint,
    headers: { 'X-Token': 'a', 'content-type': 'application/json' },
  })
  // The test gave this header in lower case, while discovery sets its own default. Appended
  // instead of replaced, it would arrive as "application/json, application/json".
  expect(server.lastHeaders['content-type']).toBe('application/json')
  expect(discovery?.introspection?.raw).toMatchObject({
    queryType: { name: 'Query' },
    types: expect.arrayContaining([expect.objectContaining({ kind: 'ENUM', name: 'Kind' })]),
  })
  // Without the token the server refuses, and its message must come through word for word.
  expect((await discover({ protocol: 'graphql', endpoint: server.endpoint })).error).toBe(
    'A token is needed.',
  )
})

test('GraphQL: no key follows a redirect to another server', async () => {
  // Holds what both servers received, in the order of the requests.
  const seen: unknown[] = []
  const end = await serve(({ method, headers }, response) => {
    seen.push([method, headers['x-api-key'], headers.authorization, headers['x-a']])
    response.writeHead(404).end()
  })
  // Redirects twice: "/" leads to "/here" on this server, and "/here" to the other one.
  const start = await serve(({ url, headers }, response) => {
    seen.push(headers['x-api-key'])
    response.writeHead(307, { Location: url === '/' ? '/here' : end }).end()
  })
  const headers = { 'X-API-Key': 'k', Authorization: 'Bearer x', 'X-A': '1' }
  await openWindow().discover({ protocol: 'graphql', endpoint: start, headers })
  // The key survives the hop within the first server, hence "k" twice. On the second server it is
  // gone together with Authorization, while the ordinary X-A arrives. Status 307 keeps the method,
  // so the request is still a POST.
  expect(seen).toEqual(['k', 'k', ['POST', undefined, undefined, '1']])
})

const wanted = {
  name: 'shop.v1.Shop',
  methods: [
    { name: 'GetPet', kind: 'unary', invocable: true },
    { name: 'WatchPets', kind: 'server_streaming' },
    { name: 'CountPets', kind: 'client_streaming' },
    { name: 'Chat', kind: 'bidi_streaming' },
  ],
}
/**
 * Matched in part: the properties listed here must be present, and further ones do no harm.
 */
const pet = {
  type: 'object',
  properties: {
    petName: { type: 'string' },
    kind: { enum: ['KIND_UNKNOWN', 'KIND_CAT'] },
    chip: { type: ['string', 'integer'] },
    bornAt: { type: 'string', format: 'date-time' },
    price: { properties: { currency: { type: 'string' } } },
    mother: { type: 'object' },
    tags: { type: 'object', additionalProperties: { type: 'string' } },
  },
}

const nowhere = homeFor('d')

// Each row names the source, the reflection that the server offers and the options. Where files
// are the source the server offers none, so success shows that the files were read. The last row's
// relative path counts from the folder of the document, one above the .proto files.
test.each([
  ['reflection', 'both', {}],
  ['the older reflection', 'v1alpha', {}],
  ['files', 'none', { reflection: false, protoPaths: [join(protoFolder, 'shop.proto')], includeDirs: [] }],
  [
    'files beside the document',
    'none',
    {
      reflection: false,
      protoPaths: ['protos/shop.proto'],
      home: { ...nowhere, file: join(protoFolder, '../api.yaml') },
    },
  ],
] as const)('gRPC: services by %s', async (_, reflection, options) => {
  const server = await startGrpcServer({ reflection })
  onTestFinished(server.close)
  const { discover } = openWindow()
  const { discovery, error } = await discover({
    protocol: 'grpc',
    address: server.address,
    ...(options as object),
  })
  expect(error).toBeUndefined()
  // An array has to match in length, so exactly one service may be listed and the reflection
  // service must not show up beside it.
  expect(discovery?.services).toMatchObject([wanted])
  expect(discovery?.services?.[0]?.methods[0]?.responseSchema).toMatchObject(pet)
})

test('gRPC: a service of which a file is missing can be seen, not called', async () => {
  const { discover, folder } = openWindow()
  const path = join(folder, 'lost.proto')
  // The imported file is never written, which leaves the type Gone undefined.
  writeFileSync(path, 'import "gone.proto"; service Lost { rpc Find (Gone) returns (Gone); }')
  const { discovery } = await discover({
    protocol: 'grpc',
    address: 'x:1',
    reflection: false,
    protoPaths: [path],
  })
  // An exact match: the method keeps its name and kind but has no schemas, and the notes tell both
  // the missing import and its consequence.
  expect(discovery).toEqual({
    services: [{ name: 'Lost', methods: [{ name: 'Find', kind: 'unary', invocable: false }] }],
    notes: [
      '"gone.proto", imported by lost.proto, was not found in the include folders.',
      'Lost cannot be called: The type Gone, which lost.proto uses, is not defined.',
    ],
  })
})

test('what is no definition is refused without a word of what it says', async () => {
  const { discover, folder } = openWindow()
  const path = join(folder, 'passwords')
  // The error may name the file and the line, but must not quote this text.
  writeFileSync(path, 'root:secret\n')
  const errorOf = async (file: string) => {
    const files = { reflection: false, protoPaths: [file] }
    return (await discover({ protocol: 'grpc', address: 'x:1', ...files })).error
  }
  expect(await errorOf(path)).toBe('passwords is not a valid Protobuf definition (line 1).')
  expect(await errorOf(folder)).toBe(`${basename(folder)} is not a valid Protobuf definition.`)
  // It would never end.
  if (existsSync('/dev/zero'))
    expect(await errorOf('/dev/zero')).toBe('zero is not a valid Protobuf definition.')
})

test('gRPC over TLS asks for a certificate that the user trusts', async () => {
  const server = await startGrpcServer({ tls: selfSigned })
  onTestFinished(server.close)
  const { discover, route } = openWindow()
  // The scheme in front is dropped when the client is opened; it is the tls option that turns
  // encryption on.
  const address = `https://${server.address.replace('127.0.0.1', 'localhost')}`
  // Sets the user's TLS settings anew before each question, so one server can be tried under three
  // of them.
  const ask = (tls: object) => {
    route({ tls })
    return discover({ protocol: 'grpc', address, tls: true })
  }
  // The dot accepts both "self-signed" and "self signed", as OpenSSL has spelled it both ways.
  expect((await ask({})).error).toMatch(/self.signed certificate/)
  expect((await ask({ strictSSL: false })).error).toBeUndefined()
  expect((await ask({ caEnabled: true, caCertPath: selfSigned.certificate })).error).toBeUndefined()
})

test('the user chooses .proto files, or a folder that is searched for them', async () => {
  const { host, folder, ask, heard } = openWindow()
  mkdirSync(join(folder, 'deep/er'), { recursive: true })
  for (const name of ['b.proto', 'deep/er/a.proto', 'deep/readme.md']) writeFileSync(join(folder, name), '')
  // Plays the user. The request stays unawaited at first because it resolves only after the window
  // has answered, and the pause lets the question reach the window. The newest question is the one
  // answered.
  const choose = async (directory: boolean, paths: string[] | null) => {
    const answer = ask('protocol:select-proto', { directory, title: 'Choose' })
    await new Promise(setImmediate)
    const { id } = heard('shell:ask').at(-1)!
    await windowOf(host).ask('shell:answer', { id, paths })
    return answer
  }
  // The search goes into subfolders and leaves the readme out. The chosen folder itself becomes
  // the include folder.
  expect(await choose(true, [folder])).toMatchObject({
    protoPaths: [join(folder, 'b.proto'), join(folder, 'deep/er/a.proto')],
    includeDirs: [folder],
  })
  const files = [join(folder, 'b.proto'), join(folder, 'deep/er/a.proto')]
  // For single files, the folder of each one becomes an include folder.
  expect(await choose(false, files)).toMatchObject({
    protoPaths: files,
    includeDirs: [folder, join(folder, 'deep/er')],
  })
  // Null paths mean that the user cancelled, which is an outcome and not a failure.
  expect(await choose(false, null)).toEqual({ success: true, canceled: true })
})
