import type { FileDescriptorProto } from '@bufbuild/protobuf/wkt'

/** Where the definitions of services come from. */
export interface Definitions {
  /** Full names. */
  services: string[]
  /** What was missing or unusual, for whoever looks for the reason of a gap. */
  notes: string[]
  /** The files that define a service, with those they build on; none for one that is not defined. */
  filesOf(service: string): Promise<FileDescriptorProto[]>
}
