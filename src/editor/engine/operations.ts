import { suggest, suggestInline } from './completions/suggest'
import { describe } from './describe'
import { analyse } from './diagnostics/analyse'
import { findNearestKey } from './find-key'
import { followReference } from './follow-reference'
import { locate } from './locate'
import { formatYaml } from './yaml/format'

/** What the editor asks its worker for: plain data in and out. */
export const operations = {
  analyse,
  suggest,
  suggestInline,
  describe,
  findNearestKey,
  followReference,
  locate,
  formatYaml,
}

export type Operations = typeof operations
export type Operation = keyof Operations
