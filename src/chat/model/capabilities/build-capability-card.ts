import { newId } from '../../../base/id'
import type { ApiInventory } from '../../../openapi/inventory/api-inventory'
import { buildApiInventory } from '../../../openapi/inventory/build-inventory'
import type { Translate } from '../../../request/model/translate'
import type { CapabilityCard } from '../cards'
import type { MenuPlace } from './capability-actions'
import { fallbackCapabilityMenu, repairMenu } from './fallback-capability-menu'
import { parseCapabilityMenu } from './parse-capability-menu'

/** Of a document that has nothing yet, or that can't be read. */
export const emptyApiInventory: ApiInventory = {
  title: 'Untitled API',
  version: '1.0.0',
  endpointCount: 0,
  schemaCount: 0,
  protocols: [],
  hasSecurity: false,
  securitySchemes: [],
  tags: [],
  endpoints: [],
  digest: JSON.stringify({
    title: 'Untitled API',
    endpointCount: 0,
    groups: {},
    note: 'empty or unparseable document',
  }),
}

/**
 * What can be done with the open document, to choose from.
 *
 * @param document null for a text that can't be read
 * @param menuText what a model suggests: see `suggestCapabilities`
 */
export function buildCapabilityCard(
  menuText: string | null,
  document: unknown,
  place: MenuPlace,
  t: Translate,
): CapabilityCard {
  if (document === null) return { ...repairMenu(t), cardId: newId('cap-card-') }
  const inventory = buildApiInventory(document) ?? emptyApiInventory
  const menu = menuText ? parseCapabilityMenu(menuText, inventory, place) : null
  return { ...(menu ?? fallbackCapabilityMenu(inventory, place, t)), cardId: newId('cap-card-') }
}
