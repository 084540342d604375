import { isRecord, type JsonObject } from '../../base/record'
import { applyTextChange, changeBetween, type TextChange } from '../../base/text-change'
import type { DatabaseDesign } from '../core/design/database-design'
import type { DesignRecord } from './design-history'

/** A design as it is kept: its versions say what was different then, from the newest back, and the baseline last. */
export function packDesign({ plan, history, baseline, ...rest }: DesignRecord): JsonObject {
  let newer = JSON.stringify(plan)
  const changeTo = (older: DatabaseDesign): TextChange => {
    const text = JSON.stringify(older)
    const change = changeBetween(newer, text)
    newer = text
    return change
  }
  const versions = history
    ?.toReversed()
    .map(({ plan: older, ...version }) => ({ ...version, change: changeTo(older) }))
  return { ...rest, plan, ...(versions && { versions }), baselineChange: changeTo(baseline) }
}

/** A record of earlier versions holds each plan whole, and comes back as it is. */
export function unpackDesign(stored: unknown): unknown {
  if (!isRecord(stored) || !stored.baselineChange) return stored
  const { versions, baselineChange, ...rest } = stored
  let newer = JSON.stringify(rest.plan)
  const planAfter = (change: unknown): unknown => {
    newer = applyTextChange(newer, change as TextChange)
    return JSON.parse(newer)
  }
  const history = (versions as JsonObject[] | undefined)?.map(({ change, ...version }) => ({
    ...version,
    plan: planAfter(change),
  }))
  return { ...rest, ...(history && { history: history.reverse() }), baseline: planAfter(baselineChange) }
}
