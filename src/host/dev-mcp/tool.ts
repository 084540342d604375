import type { JsonObject } from '../../base/record'
import type { MockKeeper } from '../mock/mock-line'
import type { RequestEngine } from '../protocol/request-engine'
import type { Documentation } from './documentation'
import type { Specification } from './specification'

/** What the tools of one server work with. */
export interface ToolContext {
  specification: Specification
  /** Of the backend, as the user gave it; it may be empty or relative. */
  baseUrl: string
  /** Where mocks start as long as it is free. */
  mockPort?: number
  /** Those of the user among them, where the application has started this server. */
  mocks: MockKeeper
  /** Those that agents have started here, by their ids, with what ends their looking at the document's file. */
  startedMocks: Map<string, () => void>
  documentation: Documentation
  engine: RequestEngine
  /** Of the user's data: requests leave as the settings there say. */
  folder: string
}

export interface Tool {
  name: string
  description: string
  /** Of its arguments, by name. */
  parameters: Record<string, JsonObject>
  required?: string[]
  /** Whether it only looks, changes something that can be had back, or may change or delete data. */
  effect: 'reads' | 'acts' | 'destroys'
  /** Texts, or a value that is written as JSON: no more than `longestAnswer`. An error is told to the agent. */
  run(args: JsonObject, context: ToolContext, signal: AbortSignal): unknown
}

export const refParameter = {
  type: 'string',
  description: 'The operation, as "METHOD /path" with the path as documented, or its operationId.',
}
export const baseUrlParameter = {
  type: 'string',
  description: "The backend's base URL, in place of the configured one.",
}

/** Clients wait a minute for a tool. */
export const usualSeconds = 45
export const secondsParameter = {
  type: 'integer',
  minimum: 1,
  maximum: 600,
  description: `How long the run may last at most; ${usualSeconds} without it. What was found until then is answered.`,
}

/** For uploads: agents have no bytes to send. */
export const bodyParameter = {
  description:
    'The body, as a JSON value or as text. {"__file": true, "contentType": "image/png"} stands for a small file of that kind, as the whole body or as a field of a form.',
}
