/*
 * Opens a session that is one gRPC call. The method's definition is found first, then a client
 * connects, and the caller gets functions to send messages and, if the client may stream, to
 * finish. Messages go from JSON to bytes on the way out and back to JSON on the way in, and both
 * directions are logged. When the status arrives it is logged, the client is closed and whoever
 * waits is released, so another call needs a new session.
 */
import {
  type DescMessage,
  type DescMethod,
  type FileRegistry,
  fromBinary,
  fromJson,
  type JsonValue,
  toBinary,
  toJson,
} from '@bufbuild/protobuf'
import { type Client, type ClientDuplexStream, type StatusObject, status } from '@grpc/grpc-js'
import { errorText } from '../../../base/error-text'
import type { GrpcOpenOptions } from '../../../bridge/services/session'
import type { Routed } from '../../../request/model/transport-options'
import { onAbort } from '../../abort-signals'
import { type OpenSession, UnfitMessage } from '../session'
import type { SessionLog } from '../session-log'
import { methodKind as kindOf } from './discover-grpc'
import { metadataFrom, metadataRecord, openGrpcClient, untilConnected } from './grpc-client'
import { linkFiles, tolerant } from './link-files'
import { withDefinitions } from './open-definitions'

export const openGrpc: OpenSession<GrpcOpenOptions> = async (options, log, closed) => {
  // A wrong service or method fails here, before the client for the call is opened.
  const { method, registry } = await findMethod(options, closed)
  const client = await openGrpcClient(options)
  onAbort(closed, () => client.close())
  await untilConnected(client)
  const methodKind = kindOf(method.proto)
  const start = () => {
    const call = startCall(client, method, registry, options, log)
    onAbort(closed, call.cancel)
    return call
  }

  // With a single message to send, the call starts only at that message, so its deadline does not
  // run while the user is still writing.
  if (methodKind === 'unary' || methodKind === 'server_streaming') {
    let isSent = false
    return {
      methodKind,
      async send(message) {
        if (isSent) throw new Error('This method takes one message. Connect again to send another.')
        // Encoding comes before the flag is set: a message that does not fit throws here and can
        // be corrected and sent again.
        const bytes = encode(method.input, registry, message)
        isSent = true
        await start().write(bytes, message, true)
      },
    }
  }
  // The server may speak first.
  const call = start()
  return {
    methodKind,
    send: async (message) => call.write(encode(method.input, registry, message), message),
    finish: call.finish,
  }
}

async function findMethod(
  options: Routed<GrpcOpenOptions>,
  closed: AbortSignal,
): Promise<{ method: DescMethod; registry: FileRegistry }> {
  const { service, method: name } = options
  if (!service || !name) throw new Error('Choose a service and a method first.')
  // The files are linked while the definitions are still open; what is returned no longer needs
  // them.
  const registry = await withDefinitions(options, closed, async (definitions) =>
    linkFiles(await definitions.filesOf(service)),
  )
  const known = registry.getService(service)
  if (!known) throw new Error(`The service ${service} is not defined.`)
  const method = known.methods.find((candidate) => candidate.name === name)
  if (!method) throw new Error(`The service ${service} has no method ${name}.`)
  return { method, registry }
}

/**
 * A missing message counts as an empty one. The registry is needed for JSON that names its own
 * type, as google.protobuf.Any does.
 */
function encode(input: DescMessage, registry: FileRegistry, message: unknown): Buffer {
  try {
    return Buffer.from(toBinary(input, fromJson(input, (message ?? {}) as JsonValue, { registry })))
  } catch (error) {
    // An error type of its own lets a caller tell a message that does not fit from a call that
    // failed.
    throw new UnfitMessage(errorText(error))
  }
}

/** Codes for a call that the server did not end. */
const brokenOff: readonly number[] = [status.UNAVAILABLE, status.DEADLINE_EXCEEDED]

/** On the wire a call of any kind is a stream of messages in both directions. */
function startCall(
  client: Client,
  { parent, name, output, methodKind }: DescMethod,
  registry: FileRegistry,
  { metadata, deadlineMs, streamDeadlineMs }: GrpcOpenOptions,
  log: SessionLog,
) {
  // Zero or nothing means no deadline. Otherwise 5000 ends the call five seconds after its start,
  // however many messages are still to come.
  const patience = methodKind === 'unary' ? deadlineMs : streamDeadlineMs
  const known = tolerant(registry)
  // Requests arrive here already encoded, so the first function passes them through. Responses are
  // decoded here, so the data events carry JSON.
  const stream: ClientDuplexStream<Buffer, JsonValue> = client.makeBidiStreamRequest(
    `/${parent.typeName}/${name}`,
    (bytes: Buffer) => bytes,
    (bytes) => toJson(output, fromBinary(output, bytes), { registry: known }),
    metadataFrom(metadata),
    patience ? { deadline: Date.now() + patience } : {},
  )
  stream.on('metadata', (received) => log.add('in', 'metadata', metadataRecord(received)))
  stream.on('data', (message) => log.add('in', 'message', message))
  // The status tells it too.
  stream.on('error', () => {})
  let isOver = false
  const ended = new Promise<StatusObject>((resolve) => {
    stream.on('status', (outcome) => {
      isOver = true
      // Logged before the promise resolves, so whoever waits for the end finds the outcome already
      // in the log.
      reportEnd(outcome, log)
      client.close()
      resolve(outcome)
    })
  })
  const needStream = () => {
    if (isOver) throw new Error('The server has ended this call. Connect again.')
  }

  return {
    cancel: () => stream.cancel(),
    /** Resolves once the message is on its way. */
    async write(bytes: Buffer, message: unknown, isLast = false): Promise<void> {
      needStream()
      // Logged before it is written, so that an answer cannot come before its question in the log.
      log.add('out', 'message', message)
      const written = new Promise((resolve) => stream.write(bytes, resolve))
      if (isLast) stream.end()
      // A call that ends early may leave the write without its callback; waiting for the end as
      // well keeps this from hanging.
      await Promise.race([written, ended])
    },
    async finish(): Promise<void> {
      // If the server has ended the call already, only its outcome is left to look at.
      if (!isOver) {
        log.add('out', 'end')
        stream.end()
      }
      const { code, details } = await ended
      // Other failures, such as NOT_FOUND, do not throw: they are the server's answer and stand in
      // the log.
      if (brokenOff.includes(code)) throw new Error(details)
    },
  }
}

function reportEnd({ code, details, metadata }: StatusObject, log: SessionLog): void {
  const trailers = metadataRecord(metadata)
  if (Object.keys(trailers).length > 0) log.add('in', 'metadata', trailers)
  // Without details the name of the code is shown, so a plain success reads "OK".
  log.add('meta', 'status', { code, details: details || status[code] })
  // The last entry also carries the state of the session: "closed" after success, "error" after
  // any other code.
  if (code === status.OK) log.add('in', 'end', undefined, { state: 'closed' })
  else log.add('meta', 'error', `${code} ${status[code]}: ${details}`, { state: 'error' })
}
