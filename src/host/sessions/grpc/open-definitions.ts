import { wholePath } from '../../../base/file-path'
import type { GrpcDefinitionOptions } from '../../../bridge/services/session'
import type { Routed } from '../../../request/model/transport-options'
import type { Definitions } from './definitions'
import { metadataFrom, openGrpcClient } from './grpc-client'
import { readProtoFiles } from './proto-files'
import { reflect } from './reflection'

/** Uses the definitions that the options choose: the server's own unless files are wanted. */
export async function withDefinitions<Result>(
  {
    address,
    tls,
    network,
    metadata,
    reflection,
    protoPaths = [],
    includeDirs = [],
    home: { file = '' } = {},
  }: Routed<GrpcDefinitionOptions & { home?: { file?: string } }>,
  stopped: AbortSignal,
  use: (definitions: Definitions) => Promise<Result>,
): Promise<Result> {
  if (reflection === false) {
    const whole = (path: string) => wholePath(file, path)
    return use(await readProtoFiles(protoPaths.map(whole), includeDirs.map(whole)))
  }
  // A client of its own: the user's limit for answers is none for descriptions.
  const client = await openGrpcClient({ address, tls, network })
  const definitions = await reflect(client, metadataFrom(metadata), stopped).finally(() => client.close())
  return use(definitions).finally(definitions.close)
}
