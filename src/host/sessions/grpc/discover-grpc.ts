import type { DescMethod } from '@bufbuild/protobuf'
import type { MethodDescriptorProto } from '@bufbuild/protobuf/wkt'
import { errorText } from '../../../base/error-text'
import type { GrpcDefinitionOptions } from '../../../bridge/services/session'
import type { DiscoveryResult, GrpcMethod, GrpcService } from '../../../request/model/discovery-result'
import type { GrpcCallKind } from '../../../request/model/grpc-call-kind'
import type { Definitions } from './definitions'
import { openGrpcClient } from './grpc-client'
import { linkFiles } from './link-files'
import { messageSchema } from './message-schema'
import { withDefinitions } from './open-definitions'

export async function discoverGrpc(
  options: GrpcDefinitionOptions,
  stopped: AbortSignal,
): Promise<DiscoveryResult> {
  const client = await openGrpcClient(options)
  stopped.addEventListener('abort', () => client.close())
  try {
    return await withDefinitions(client, options, async (definitions) => {
      const notes = [...definitions.notes]
      const services: GrpcService[] = []
      for (const name of definitions.services) {
        services.push({ name, methods: await describeMethods(name, definitions, notes) })
      }
      return { services, notes }
    })
  } finally {
    client.close()
  }
}

async function describeMethods(
  service: string,
  definitions: Definitions,
  notes: string[],
): Promise<GrpcMethod[]> {
  const files = await definitions.filesOf(service)
  // Taken first: linking completes the files as far as it gets.
  const declared = files
    .flatMap((file) =>
      file.service.map((entry) => ({ entry, name: [file.package, entry.name].filter(Boolean).join('.') })),
    )
    .find(({ name }) => name === service)
  try {
    return linkFiles(files).getService(service)!.methods.map(describeMethod)
  } catch (error) {
    notes.push(`${service} cannot be called: ${errorText(error)}`)
    return (declared?.entry.method ?? []).map((method) => ({
      name: method.name,
      kind: methodKind(method),
      invocable: false,
    }))
  }
}

const describeMethod = (method: DescMethod): GrpcMethod => ({
  name: method.name,
  kind: methodKind(method.proto),
  invocable: true,
  requestSchema: messageSchema(method.input),
  responseSchema: messageSchema(method.output),
})

export function methodKind({
  clientStreaming,
  serverStreaming,
}: Pick<MethodDescriptorProto, 'clientStreaming' | 'serverStreaming'>): GrpcCallKind {
  if (clientStreaming) return serverStreaming ? 'bidi_streaming' : 'client_streaming'
  return serverStreaming ? 'server_streaming' : 'unary'
}
