import { extractModelJson } from '../../../ai/model/model-json'
import { clippedLine } from '../../../base/clipped'
import { newId } from '../../../base/id'
import { isRecord, isText, listOf } from '../../../base/record'
import type { ApiInventory } from '../../../openapi/inventory/api-inventory'
import { resolveEndpointRef } from '../../../openapi/inventory/match-endpoint'
import type { CapabilityCard, CapabilityItem } from '../cards'
import { availableCapability, capabilityGroupIds, type MenuPlace } from './capability-actions'

const mostGroups = 5
const mostItems = 10
export const mostItemsOfGroup = 4

/** The menu that a model wrote, with what can really be done; null when too little is left. */
export function parseCapabilityMenu(
  text: string,
  inventory: ApiInventory,
  place: MenuPlace,
): Omit<CapabilityCard, 'cardId'> | null {
  const menu = readJson(text)
  const greeting = isRecord(menu) ? clippedLine(menu.greeting, 160) : undefined
  if (!isRecord(menu) || !greeting) return null

  const groups: CapabilityCard['groups'] = []
  let left = mostItems
  let isRecommended = false
  for (const group of listOf(menu.groups).slice(0, mostGroups)) {
    const id = isRecord(group) && isText(group.id) ? group.id.trim() : ''
    if (!isRecord(group) || !capabilityGroupIds.some((known) => known === id)) continue
    const items: CapabilityItem[] = []
    for (const given of listOf(group.items)) {
      if (left === 0 || items.length === mostItemsOfGroup) break
      const item = readItem(given, id, inventory, place)
      if (!item) continue
      if (isRecommended) delete item.recommended
      isRecommended ||= item.recommended === true
      items.push(item)
      left--
    }
    if (items.length > 0) groups.push({ id, items })
  }
  const subtitle = clippedLine(menu.subtitle, 140)
  return groups.length > 0 ? { type: 'capability', greeting, ...(subtitle && { subtitle }), groups } : null
}

function readJson(text: string): unknown {
  try {
    return extractModelJson(text)
  } catch {
    return undefined
  }
}

function readItem(
  item: unknown,
  group: string,
  inventory: ApiInventory,
  place: MenuPlace,
): CapabilityItem | undefined {
  if (!isRecord(item) || !isText(item.action)) return undefined
  const action = availableCapability(item.action.trim(), inventory, place)
  const title = clippedLine(item.title, 64)
  const refs = listOf(item.refs)
    .map((ref) => resolveEndpointRef(inventory, ref))
    .filter((ref) => ref !== undefined)
  if (action?.group !== group || !title || (action.needsRef && refs.length === 0)) return undefined
  const detail = clippedLine(item.detail, 140)
  const badge = clippedLine(item.badge, 24)
  return {
    itemId: newId('cap-item-'),
    action: action.id,
    title,
    refs: [...new Set(refs)],
    ...(detail && { detail }),
    ...(badge && { badge }),
    ...(item.recommended === true && { recommended: true }),
  }
}
