/*
 * Describes the services of a gRPC server: their methods, the kind of each call and the schemas of
 * its messages. The files of all services are first linked together; if that fails, each service
 * is linked by itself. One that still cannot be linked is listed from its raw definition, marked
 * as not invocable, with a note that says why.
 */
import { setImmediate } from 'node:timers/promises'
import type { DescMethod, FileRegistry } from '@bufbuild/protobuf'
import type { FileDescriptorProto, MethodDescriptorProto } from '@bufbuild/protobuf/wkt'
import { errorText } from '../../../base/error-text'
import type { GrpcDefinitionOptions } from '../../../bridge/services/session'
import type { DiscoveryResult, GrpcMethod, GrpcService } from '../../../request/model/discovery-result'
import type { GrpcCallKind } from '../../../request/model/grpc-call-kind'
import type { Routed } from '../../../request/model/transport-options'
import type { Definitions } from './definitions'
import { fullName, linkFiles } from './link-files'
import { schemaWriter } from './message-schema'
import { withDefinitions } from './open-definitions'

export const discoverGrpc = (
  options: Routed<GrpcDefinitionOptions>,
  stopped: AbortSignal,
): Promise<DiscoveryResult> => withDefinitions(options, stopped, describeServices)

async function describeServices(definitions: Definitions): Promise<DiscoveryResult> {
  const notes = [...definitions.notes]
  const files = new Map<string, FileDescriptorProto[]>()
  // This stands outside any try, so a failure to get one service's files fails the whole
  // discovery.
  for (const service of definitions.services) files.set(service, await definitions.filesOf(service))
  let all: FileRegistry | undefined
  try {
    // Services often share files. The set compares by identity, so it drops a repeated file only
    // if it is the same object.
    all = linkFiles([...new Set([...files.values()].flat())])
  } catch {
    // One incomplete service leaves the others: each is tried by itself.
  }
  const schemaOf = schemaWriter()
  const describeMethod = (method: DescMethod): GrpcMethod => ({
    name: method.name,
    kind: methodKind(method.proto),
    invocable: true,
    requestSchema: schemaOf(method.input),
    responseSchema: schemaOf(method.output),
  })
  const services: GrpcService[] = []
  for (const [name, own] of files) {
    // Hundreds take seconds one by one, in which others want to be served.
    if (!all) await setImmediate()
    try {
      // Linking again can throw for this service alone; the catch below turns that into a note and
      // the loop goes on.
      const service = (all ?? linkFiles(own)).getService(name)
      // Thrown for the catch just below, which makes it the reason in the note.
      if (!service) throw new Error('The server does not describe it.')
      services.push({ name, methods: service.methods.map(describeMethod) })
    } catch (error) {
      notes.push(`${name} cannot be called: ${errorText(error)}`)
      // With no files at all the service is still listed, with an empty list of methods.
      services.push({ name, methods: methodsOf(name, own) })
    }
  }
  return { services, notes }
}

/** What can be said of methods whose messages are unknown. */
const methodsOf = (service: string, files: readonly FileDescriptorProto[]): GrpcMethod[] =>
  files
    .flatMap((file) => file.service.map((entry) => ({ entry, name: fullName(file.package, entry.name) })))
    .filter(({ name }) => name === service)
    .flatMap(({ entry }) => entry.method)
    .map((method) => ({ name: method.name, kind: methodKind(method), invocable: false }))

/**
 * Takes only the two flags, so it works for linked and raw definitions alike. A client that
 * streams to a server that answers once gives "client_streaming"; neither flag gives "unary".
 */
export function methodKind({
  clientStreaming,
  serverStreaming,
}: Pick<MethodDescriptorProto, 'clientStreaming' | 'serverStreaming'>): GrpcCallKind {
  if (clientStreaming) return serverStreaming ? 'bidi_streaming' : 'client_streaming'
  return serverStreaming ? 'server_streaming' : 'unary'
}
