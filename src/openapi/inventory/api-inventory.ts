export interface InventoryEndpoint {
  /** "GET /pets/{id}" */
  id: string
  /** In capitals. */
  method: string
  path: string
  operationId?: string
  summary?: string
  tags: string[]
  protocol: string
  hasParams: boolean
  hasRequestBody: boolean
  secured: boolean
}

/** What a document offers, in short: for the assistant, its tools and scenarios. */
export interface ApiInventory {
  title: string
  version: string
  openapi?: string
  endpointCount: number
  schemaCount: number
  protocols: string[]
  hasSecurity: boolean
  securitySchemes: string[]
  tags: string[]
  endpoints: InventoryEndpoint[]
  /** The inventory as JSON for a model; `digestFor` writes one that suits a question. */
  digest: string
}

export const nonHttpEndpointIds = ({ endpoints }: ApiInventory): string[] =>
  endpoints.filter(({ protocol }) => protocol !== 'http').map(({ id }) => id)
