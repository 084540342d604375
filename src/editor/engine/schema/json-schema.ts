import type { JsonObject } from '../../../base/record'

export type JsonSchema = JsonObject | boolean
