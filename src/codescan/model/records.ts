import type { JsonObject } from '../../base/record'
import type { MediaType, OpenApiDocument, Parameter, RequestBody, Response } from '../../openapi/document'
import type { ContractPart, GapCode } from './gaps'

/** Where something stands in the scanned project; the file is relative to its folder. */
export interface CodePlace {
  file: string
  line?: number
}

export type Confidence = 'high' | 'medium' | 'low'

/** Members that a record has beside those named here travel with it. */
export interface ScanOperation extends JsonObject {
  method: string
  /** With its variables as `{name}`. */
  path: string
  operationId?: string
  summary?: string
  /** The first one groups the operation. */
  tags?: string[]
  parameters: Parameter[]
  requestBody?: ScanBody
  responses: ScanResponse[]
  gaps: (GapCode | string)[]
  /** Where the document that it goes into says something else than the code does lately. */
  differences?: string[]
  confidence: Confidence
  /** Ways to sign in that its `security` names, and that the project doesn't know yet. */
  securitySchemes?: JsonObject
  /** Where the handler is defined. */
  origin?: CodePlace
  /** Where it answers, as a review has found out: it moves there with that. */
  address?: string
  /** A review has found out that nobody can call it: it goes with that. */
  served?: false
  /** The path that following the code has led to, if that was not the right one. */
  foundAt?: string
  /** What a model concluded. */
  review?: { outcome: 'applied' | 'no-change' | 'insufficient'; at: string; model: string }
}

/** Lists take the place of OpenAPI's maps. */
export type ScanMedia = MediaType & { mediaType: string }
export type ScanBody = Omit<RequestBody, 'content'> & { content: ScanMedia[] }
export type ScanResponse = Omit<Response, 'content'> & { statusCode: string; content?: ScanMedia[] }

export interface ScanComponent extends JsonObject {
  name: string
  schema: unknown
}

/** A place in the code that the scan can't follow. */
export interface UnresolvedFinding extends JsonObject {
  /** `dynamic-path` when an address depends on what only the running program knows. */
  reason: string
  origin?: CodePlace
  message?: string
  source?: string
}

export interface ScanProject extends JsonObject {
  /** The project's own name; `Scanned API` stands for none. */
  title?: string
  /** That of its package. */
  version?: string
  operations: ScanOperation[]
  components: ScanComponent[]
  /** What the document that it goes into defines beside schemas, by section. */
  definitions?: JsonObject
  unresolved: UnresolvedFinding[]
}

export interface ReportGap {
  /** `GET /pets` */
  route: string
  gaps: string[]
}

export interface ScanReport extends JsonObject {
  filesScanned: number
  frameworks: string[]
  /** Those of high confidence. */
  routesConfirmed: number
  routesPartial: number
  gaps: ReportGap[]
  /** The programs of the folder, where several answer requests. */
  services?: ScannedService[]
}

export interface ScannedService {
  /** Relative to the scanned one. */
  folder: string
  routes: number
}

export interface SidecarRoute extends JsonObject {
  /** Names the route in every scan. */
  key: string
  /** Another one when what the code says of the route has changed. */
  fingerprint: string
  method: string
  path: string
}

/** What the host keeps of a scan inside of the scanned folder. */
export interface ScanSidecar extends JsonObject {
  routes: SidecarRoute[]
  /** What stood here before: the update that brought this one may be undone. */
  earlier?: ScanSidecar
  /** The document that the scan went into, as earlier versions named it: somebody's own. */
  documentId?: string
}

export interface GapReview extends JsonObject {
  id: string
  method: string
  path: string
  gaps: string[]
  request: JsonObject & {
    /** The handler, and below it what it calls. */
    handlerSource: string
    gaps: string[]
    contract: unknown
    /** What the contract refers to, by their names. */
    schemas?: JsonObject
    /** All ways to sign in that the project is known to have, by their names. */
    securitySchemes?: unknown
    /** What stands before the addresses of all operations. */
    servers?: unknown
    /** The folder that was scanned: more of its code may be asked for. */
    root?: string
    /** The whole contract is to be looked at, not only its gaps. */
    audit?: boolean
  }
}

/** How callers sign in; an empty one stands for those who don't. */
export interface SecurityScheme extends JsonObject {
  type?: 'http' | 'apiKey' | 'mutualTLS'
}

/** Several schemes in a list are needed together. */
export type SecurityNeed = SecurityScheme | SecurityScheme[]

/** What a model proposes for one route. A body that is sent in several media types has a list of schemas. */
export interface GapResolution extends JsonObject {
  /** Where the operation answers. */
  address?: string
  /** What stands before that address, if the project says it wrongly. */
  server?: string
  /** Nobody can call it over HTTP. */
  served?: false
  /** The types of the variables in its path. */
  pathSchema?: unknown
  bodySchema?: unknown
  /** Whether a call without any body fails. */
  bodyRequired?: boolean
  querySchema?: unknown
  headerSchema?: unknown
  cookieSchema?: unknown
  responseSchemas?: unknown
  /** By their status, like `headerSchema`. */
  responseHeaders?: unknown
  sseEvents?: unknown
  /** Whether the contract says who may call as the code does, or else the schemes of which a call needs one. */
  signIn?: 'right' | SecurityNeed[]
  /** No code proves what the contract says of these: they stay open. */
  unproven?: ContractPart[]
  confidence: Confidence
  rationale?: string
  /** One with an outcome changes nothing. */
  outcome?: 'no-change' | 'insufficient'
}

export type GapDecision = { action: 'accept'; resolution: GapResolution } | { action: 'reject' }

/** What goes on while a model is asked about an operation; travels as JSON in the detail of `ai-gap-request`. */
export interface ReviewStep {
  /** The id of the review. */
  review: string
  doing: 'program' | 'handler' | 'code' | 'check'
  /** What the model wants to see. */
  names?: string[]
}

export interface ScanAiSettings {
  baseURL: string
  apiKey: string
  model: string
}

export interface ScanResult {
  project: ScanProject
  report: ScanReport
  sidecar: ScanSidecar
  document: OpenApiDocument
  documentValid: boolean
  gapReviews?: GapReview[]
}

export type ScanFailureReason =
  'auth' | 'credits' | 'config' | 'rate' | 'upstream' | 'network' | 'parse' | 'output_limit' | 'output_empty'

/** What was wrong with an answer that can't be used. */
export type ScanDiagnostic =
  'INVALID_JSON' | 'SCHEMA_REJECTED' | 'UNSUPPORTED_REVIEW_SHAPE' | 'INVALID_RESPONSE_ENVELOPE'

export type ScanPhase =
  'analyze' | 'extract' | 'routes-discovered' | 'ai-start' | 'ai-gap' | 'ai-gap-request' | 'ai-gap-error'
