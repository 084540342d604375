import type { Client } from '@grpc/grpc-js'
import type { GrpcDefinitionOptions } from '../../../bridge/services/session'
import type { Definitions } from './definitions'
import { metadataFrom } from './grpc-client'
import { readProtoFiles } from './proto-files'
import { reflect } from './reflection'

/** Uses the definitions that the options choose: the server's own unless files are wanted. */
export async function withDefinitions<Result>(
  client: Client,
  { reflection, protoPaths = [], includeDirs = [], metadata }: GrpcDefinitionOptions,
  stopped: AbortSignal,
  use: (definitions: Definitions) => Promise<Result>,
): Promise<Result> {
  if (reflection === false) return use(await readProtoFiles(protoPaths, includeDirs))
  const definitions = await reflect(client, metadataFrom(metadata), stopped)
  try {
    return await use(definitions)
  } finally {
    definitions.close()
  }
}
