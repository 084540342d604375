import type { Address } from './read-address'
import type { SourceAuth, SourceField, SourceRequest } from './source-api'

export interface FoundParameter extends SourceField {
  in: string
}

/** A request on its way into the document. */
export interface PlacedRequest extends SourceRequest {
  /** Names it among the others and in warnings. */
  label: string
  address: Address
  parameters: FoundParameter[]
  /** They go with the request together. */
  proofs: SourceAuth[]
}
