import type { FileDescriptorProto } from '@bufbuild/protobuf/wkt'

/** Where the definitions of services come from. */
export interface Definitions {
  /** Full names. */
  services: string[]
  /** What was missing or unusual, for whoever looks for the reason of a gap. */
  notes: string[]
  /** The files that define a service, with those they build on. */
  filesOf(service: string): Promise<FileDescriptorProto[]>
}
