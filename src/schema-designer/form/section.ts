import type { JsonObject } from '../../base/record'
import type { Patch } from '../model/paths'

/** What each section of the form works with. */
export interface SectionProps {
  schema: JsonObject
  change: (patch: Patch) => void
}
