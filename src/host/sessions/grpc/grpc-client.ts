import { ChannelCredentials, Client, connectivityState, Metadata } from '@grpc/grpc-js'
import type { TextMap } from '../../../bridge/answers'
import type { Routed } from '../../../request/model/transport-options'
import { chooseProxy } from '../../network/choose-proxy'
import { openLine } from '../../network/open-line'
import { secureOptions } from '../../network/secure-options'
import { type Transport, transportFrom } from '../../network/transport'
import { openRelay } from './open-relay'

interface GrpcServer extends Routed<object> {
  /** "host:port"; a scheme in front means nothing. */
  address: string
  tls?: boolean
  /** Bytes of one message. */
  maxResponseSize?: number
}

/** A client for any service. Whoever opens it closes it. */
export async function openGrpcClient({
  address,
  tls = false,
  network,
  maxResponseSize = 64 * 1024 * 1024,
}: GrpcServer): Promise<Client> {
  const bare = address.trim().replace(/^[a-z]+:\/\//i, '')
  if (!bare || !URL.canParse(`http://${bare}`))
    throw new Error(`"${address}" is no address of a gRPC server.`)
  const url = new URL(`${tls ? 'https' : 'http'}://${bare}`)
  const target = `${url.hostname}:${url.port || (tls ? 443 : 80)}`
  const transport = transportFrom(network)
  const proxy = await chooseProxy(url, transport.proxy)
  // A tunnel; what is encrypted on it is the client's matter.
  const relay = proxy && (await openRelay(() => openLine(new URL(`http://${target}`), proxy, transport)))
  // Without "dns:", a host called "unix" would be a file.
  const client = new Client(
    relay ? `ipv4:${relay.host}` : `dns:${target}`,
    await credentialsFor(url, transport),
    {
      'grpc.max_receive_message_length': maxResponseSize,
      // The user's settings name the proxy; the client would ask the environment.
      'grpc.enable_http_proxy': 0,
      ...(relay && { 'grpc.default_authority': url.host, 'grpc.ssl_target_name_override': url.hostname }),
    },
  )
  const close = client.close.bind(client)
  client.close = () => {
    close()
    relay?.close()
  }
  return client
}

async function credentialsFor(url: URL, transport: Transport): Promise<ChannelCredentials> {
  if (url.protocol === 'http:') return ChannelCredentials.createInsecure()
  const { rejectUnauthorized, secureContext } = await secureOptions(url, transport)
  return ChannelCredentials.createFromSecureContext(secureContext!, { rejectUnauthorized })
}

/** Resolves once the connection stands, and fails with the system's reason at the first attempt that does not succeed. */
export async function untilConnected(client: Client): Promise<void> {
  const channel = client.getChannel()
  for (;;) {
    const state = channel.getConnectivityState(true)
    if (state === connectivityState.READY) return
    if (state === connectivityState.TRANSIENT_FAILURE) break
    if (state === connectivityState.SHUTDOWN) throw new Error('The connection was closed.')
    await new Promise((changed) => channel.watchConnectivityState(state, Number.POSITIVE_INFINITY, changed))
  }
  // Only a call learns why. It fails before it leaves.
  await new Promise<void>((resolve, reject) => {
    const path = '/grpc.health.v1.Health/Check'
    const asIs = (bytes: Buffer) => bytes
    client.makeUnaryRequest(path, asIs, asIs, Buffer.alloc(0), (error) =>
      error?.details.includes('No connection established') ? reject(new Error(error.details)) : resolve(),
    )
  })
}

/** What HTTP/2 settles by itself. A call that carries one of these would hang. */
const ofConnection = /^(?:connection|content-length|keep-alive|proxy-connection|transfer-encoding|upgrade)$/i

export function metadataFrom(headers: TextMap = {}): Metadata {
  const metadata = new Metadata()
  for (const [name, value] of Object.entries(headers)) {
    if (ofConnection.test(name)) continue
    metadata.set(name, /-bin$/i.test(name) ? Buffer.from(value, 'base64') : value)
  }
  return metadata
}

/** Repeated ones as lists, bytes in base 64. */
export function metadataRecord(metadata: Metadata): Record<string, string | string[]> {
  const entries = Object.keys(metadata.getMap()).map((name) => {
    const values = metadata
      .get(name)
      .map((value) => (typeof value === 'string' ? value : value.toString('base64')))
    return [name, values.length === 1 ? values[0]! : values] as const
  })
  return Object.fromEntries(entries)
}
