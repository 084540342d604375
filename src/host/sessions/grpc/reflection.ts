/*
 * Gets type descriptions from a running gRPC server through its reflection service. One
 * bidirectional call is opened and asked for the list of services; the same call then serves every
 * later request for files, so it must stay open until the caller invokes close. Files are gathered
 * by following imports and kept for the next service. The service's own messages are parsed from
 * the text below, with the same parser and linker that .proto files go through.
 */
import { create, type DescMessage, fromBinary, toBinary } from '@bufbuild/protobuf'
import { type FileDescriptorProto, FileDescriptorProtoSchema } from '@bufbuild/protobuf/wkt'
import { type Client, type ClientDuplexStream, type Metadata, type ServiceError, status } from '@grpc/grpc-js'
import { onAbort } from '../../abort-signals'
import type { Definitions } from './definitions'
import { isWellKnown, linkFiles } from './link-files'
import { parseProto } from './parse-proto'

/** Both versions of the service speak the same; older servers know the second alone. */
const versions = ['grpc.reflection.v1', 'grpc.reflection.v1alpha']

/**
 * Only field numbers and types matter on the wire, so the message names are free. The field names
 * are not: in camel case they are the cases of Question and Reply.
 */
const messages = `
syntax = "proto3";
message Request {
  oneof request {
    string file_by_filename = 3;
    string file_containing_symbol = 4;
    string list_services = 7;
  }
}
message Response {
  message Files { repeated bytes file_descriptor_proto = 1; }
  message Services { repeated Service service = 1; }
  message Service { string name = 1; }
  message Error { int32 error_code = 1; string error_message = 2; }
  oneof response {
    Files files = 4;
    Services services = 6;
    Error error = 7;
  }
}`

type Question = { case: 'fileByFilename' | 'fileContainingSymbol' | 'listServices'; value: string }
type Reply = {
  response:
    | { case: 'files'; value: { fileDescriptorProto: Uint8Array[] } }
    | { case: 'services'; value: { service: { name: string }[] } }
    | { case: 'error'; value: { errorCode: number; errorMessage: string } }
    | { case: undefined }
}

/** Asks a server what it offers. `close` ends the conversation. */
export async function reflect(
  client: Client,
  metadata: Metadata,
  stopped: AbortSignal,
): Promise<Definitions & { close(): void }> {
  for (const version of versions) {
    const conversation = openConversation(
      client,
      `/${version}.ServerReflection/ServerReflectionInfo`,
      metadata,
    )
    onAbort(stopped, conversation.close)
    try {
      const { response } = await conversation.ask({ case: 'listServices', value: '*' })
      // A server that answers with an error instead of a list counts as one without services.
      const listed = response.case === 'services' ? response.value.service.map(({ name }) => name) : []
      return {
        services: listed.filter((name) => !versions.some((own) => name.startsWith(`${own}.`))),
        notes: [`The server describes itself by ${version}.`],
        filesOf: fileFinder(conversation.ask),
        close: conversation.close,
      }
    } catch (error) {
      conversation.close()
      // Only UNIMPLEMENTED leads on to the next version. Any other failure, such as an unreachable
      // server, would not be cured by another path and goes to the caller.
      if ((error as ServiceError).code !== status.UNIMPLEMENTED) throw error
    }
  }
  throw new Error('The server does not support reflection. Import its .proto files.')
}

type Ask = (question: Question) => Promise<Reply>

/** Finds the files of services. What services share is fetched once. */
function fileFinder(ask: Ask): Definitions['filesOf'] {
  // The imports are held apart because linkFiles sets file.dependency to a new empty array.
  // Without them, a second service that shares a linked file would no longer find what that file
  // needs.
  const files = new Map<string, { file: FileDescriptorProto; imports: readonly string[] }>()
  const fetch = async (question: Question): Promise<string[]> => {
    const { response } = await ask(question)
    const received = response.case === 'files' ? response.value.fileDescriptorProto : []
    return received.map((bytes) => {
      const file = fromBinary(FileDescriptorProtoSchema, bytes)
      // The first copy stays, so services that share a file get the same object, even if the
      // server sends it again.
      if (!files.has(file.name)) files.set(file.name, { file, imports: file.dependency })
      return file.name
    })
  }
  return async (service) => {
    // Some servers send what a file imports along with it, others when asked.
    const needed = new Set(await fetch({ case: 'fileContainingSymbol', value: service }))
    // A set that grows on the way is walked to its end.
    for (const name of needed) {
      if (!files.has(name))
        for (const more of await fetch({ case: 'fileByFilename', value: name })) needed.add(more)
      for (const imported of files.get(name)?.imports ?? []) if (!isWellKnown(imported)) needed.add(imported)
    }
    // A name for which the server sent no file is dropped here without an error. Linking complains
    // only if a type from it is really used.
    return [...needed].flatMap((name) => files.get(name)?.file ?? [])
  }
}

/** One call that answers its questions in turn. */
function openConversation(client: Client, path: string, metadata: Metadata) {
  const registry = linkFiles([parseProto('reflection.proto', messages)])
  const request = registry.getMessage('Request') as DescMessage
  const response = registry.getMessage('Response') as DescMessage
  const call: ClientDuplexStream<Question, Reply> = client.makeBidiStreamRequest(
    path,
    (question: Question) => Buffer.from(toBinary(request, create(request, { request: question }))),
    (bytes) => fromBinary(response, bytes) as unknown as Reply,
    metadata,
  )
  // Replies carry nothing that is read to tell their question, so order alone matches them: each
  // one settles the oldest waiting entry.
  const waiting: { resolve(reply: Reply): void; reject(error: Error): void }[] = []
  let problem: Error | undefined
  const end = (error: Error) => {
    // The first error is kept for later questions. splice empties the queue, so an end that
    // follows an error finds nobody left to reject.
    problem ??= error
    for (const { reject } of waiting.splice(0)) reject(error)
  }
  call.on('data', (reply) => waiting.shift()?.resolve(reply))
  call.on('error', end)
  call.on('end', () => end(new Error('The server ended its description.')))
  return {
    ask: (question: Question) =>
      new Promise<Reply>((resolve, reject) => {
        // Once the call is over no reply can come, and a new question would wait forever.
        if (problem) return reject(problem)
        waiting.push({ resolve, reject })
        call.write(question)
      }),
    // Cancelling makes the call fail with an error event, through which end rejects the questions
    // still waiting.
    close: () => call.cancel(),
  }
}
