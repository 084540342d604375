import { create, type DescMessage, fromBinary, toBinary } from '@bufbuild/protobuf'
import { type FileDescriptorProto, FileDescriptorProtoSchema } from '@bufbuild/protobuf/wkt'
import { type Client, type ClientDuplexStream, type Metadata, type ServiceError, status } from '@grpc/grpc-js'
import type { Definitions } from './definitions'
import { isWellKnown, linkFiles } from './link-files'
import { parseProto } from './parse-proto'

/** Both versions of the service speak the same; older servers know the second alone. */
const versions = ['grpc.reflection.v1', 'grpc.reflection.v1alpha']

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
export async function reflect(client: Client, metadata: Metadata): Promise<Definitions & { close(): void }> {
  for (const version of versions) {
    const conversation = openConversation(
      client,
      `/${version}.ServerReflection/ServerReflectionInfo`,
      metadata,
    )
    try {
      const { response } = await conversation.ask({ case: 'listServices', value: '*' })
      const listed = response.case === 'services' ? response.value.service.map(({ name }) => name) : []
      return {
        services: listed.filter((name) => !versions.some((own) => name.startsWith(`${own}.`))),
        notes: [`The server describes itself by ${version}.`],
        filesOf: (service) => filesOf(service, conversation.ask),
        close: conversation.close,
      }
    } catch (error) {
      conversation.close()
      if ((error as ServiceError).code !== status.UNIMPLEMENTED) throw error
    }
  }
  throw new Error('The server does not support reflection. Import its .proto files.')
}

type Ask = (question: Question) => Promise<Reply>

async function filesOf(service: string, ask: Ask): Promise<FileDescriptorProto[]> {
  const files = new Map<string, FileDescriptorProto>()
  const fetch = async (question: Question) => {
    const { response } = await ask(question)
    // Some servers send what a file imports along with it, others when asked.
    const received = response.case === 'files' ? response.value.fileDescriptorProto : []
    for (const bytes of received) {
      const file = fromBinary(FileDescriptorProtoSchema, bytes)
      files.set(file.name, file)
    }
    return response.case === 'files'
  }
  if (!(await fetch({ case: 'fileContainingSymbol', value: service })))
    throw new Error(`The server does not know the service ${service}.`)
  const asked = new Set<string>()
  for (;;) {
    const missing = [...files.values()]
      .flatMap(({ dependency }) => dependency)
      .find((name) => !isWellKnown(name) && !files.has(name) && !asked.has(name))
    if (!missing) return [...files.values()]
    asked.add(missing)
    await fetch({ case: 'fileByFilename', value: missing })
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
  const waiting: { resolve(reply: Reply): void; reject(error: Error): void }[] = []
  let problem: Error | undefined
  const end = (error: Error) => {
    problem ??= error
    for (const { reject } of waiting.splice(0)) reject(error)
  }
  call.on('data', (reply) => waiting.shift()?.resolve(reply))
  call.on('error', end)
  call.on('end', () => end(new Error('The server ended its description.')))
  return {
    ask: (question: Question) =>
      new Promise<Reply>((resolve, reject) => {
        if (problem) return reject(problem)
        waiting.push({ resolve, reject })
        call.write(question)
      }),
    close: () => call.cancel(),
  }
}
