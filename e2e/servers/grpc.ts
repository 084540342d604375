/*
 * Runs a gRPC service on a free local port, with or without TLS. The methods are registered from
 * the loaded proto definition, reflection is added from the same definition if wanted, and only
 * then is the port bound. The returned object is the one that the handlers write to, so a test
 * sees it change while calls run.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  Server,
  ServerCredentials,
  type ServerDuplexStream,
  type ServerReadableStream,
  type ServerUnaryCall,
  type ServerWritableStream,
  type ServiceDefinition,
  type sendUnaryData,
  status,
} from '@grpc/grpc-js'
import { loadSync, type PackageDefinition } from '@grpc/proto-loader'
import { ReflectionService } from '@grpc/reflection'
import type { ServerIdentity } from './identity'

/** The folder of shop.proto, which imports common/money.proto beside it. */
export const protoFolder = join(import.meta.dirname, 'protos')

interface Pet {
  pet_name: string
}
type Request = { name: string; count: number }

/** What clients have said beside their messages. */
export interface GrpcServer {
  /** "host:port" */
  address: string
  /**
   * From the last call of GetPet or WatchPets; the other two methods leave it as it was.
   */
  lastMetadata: Record<string, unknown>
  /** Calls of "Chat" that nobody has ended. */
  chats: number
  close(): void
}

/** The service shop.v1.Shop with a method of each kind. */
export async function startGrpcServer({
  reflection = 'both' as 'both' | 'v1alpha' | 'none',
  tls = undefined as ServerIdentity | undefined,
} = {}): Promise<GrpcServer> {
  // `keepCase` leaves names such as `pet_name` as the handlers write them, and `defaults` fills in
  // what a client left out: a missing name is "" and a missing count is 0.
  const definition = loadSync('shop.proto', {
    includeDirs: [protoFolder],
    keepCase: true,
    longs: String,
    defaults: true,
  })
  const server = new Server()
  const running: GrpcServer = { address: '', lastMetadata: {}, chats: 0, close: () => server.forceShutdown() }
  const note = (call: { metadata: { getMap(): Record<string, unknown> } }) => {
    running.lastMetadata = call.metadata.getMap()
  }
  // `chip` is 2^53 + 1, which a JavaScript number cannot hold, hence the text. Only "Spy" has a
  // `secret`; for other names `false` is spread, which adds nothing.
  const petOf = (pet_name: string) => ({
    pet_name,
    kind: 'KIND_CAT',
    chip: '9007199254740993',
    born_at: { seconds: 0 },
    ...(pet_name === 'Spy' && {
      secret: { type_url: 'type.googleapis.com/hidden.Mission', value: Buffer.from([8, 1]) },
    }),
  })

  server.addService(definition['shop.v1.Shop'] as ServiceDefinition, {
    GetPet(call: ServerUnaryCall<Request, Pet>, answer: sendUnaryData<Pet>) {
      note(call)
      const { name } = call.request
      if (name) answer(null, petOf(name))
      else answer({ code: status.INVALID_ARGUMENT, details: 'A pet needs a name.' })
    },
    WatchPets(call: ServerWritableStream<Request, Pet>) {
      note(call)
      // It never says anything.
      if (call.request.count < 0) return
      // For "Tom" and 2 it sends "Tom 1" and "Tom 2"; a count of 0 ends the stream without a
      // message.
      for (let number = 1; number <= call.request.count; number++)
        call.write(petOf(`${call.request.name} ${number}`))
      call.end()
    },
    CountPets(call: ServerReadableStream<Pet, unknown>, answer: sendUnaryData<unknown>) {
      const names: string[] = []
      call.on('data', ({ pet_name }) => names.push(pet_name))
      // The answer waits until the client has ended its stream; without any message it is a total
      // of 0.
      call.on('end', () => answer(null, { total: names.length, names }))
    },
    Chat(call: ServerDuplexStream<Pet, Pet>) {
      running.chats++
      call.on('cancelled', () => running.chats--)
      call.on('data', ({ pet_name }) => call.write(petOf(`${pet_name} too`)))
      call.on('end', () => call.end())
    },
  })
  if (reflection !== 'none') offerReflection(server, definition, reflection)
  const credentials = tls
    ? ServerCredentials.createSsl(null, [
        { private_key: readFileSync(tls.key), cert_chain: readFileSync(tls.certificate) },
      ])
    : ServerCredentials.createInsecure()
  const port = await new Promise<number>((resolve, reject) =>
    server.bindAsync('127.0.0.1:0', credentials, (error, port) => (error ? reject(error) : resolve(port))),
  )
  running.address = `127.0.0.1:${port}`
  return running
}

function offerReflection(server: Server, definition: PackageDefinition, versions: 'both' | 'v1alpha') {
  // Bound to the server, because it is called below as a plain function, after the method itself
  // has been replaced.
  const addService = server.addService.bind(server)
  // An older server knows the second version alone.
  server.addService = (service, implementation) => {
    // The dot after "v1" matters: without it the paths of v1alpha would match too, and both
    // versions would be dropped.
    const isNew = Object.values(service).some(({ path }) => path.startsWith('/grpc.reflection.v1.'))
    if (versions === 'both' || !isNew) addService(service, implementation)
  }
  new ReflectionService(definition).addToServer(server)
}
