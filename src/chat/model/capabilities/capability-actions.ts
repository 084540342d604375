import type { ApiInventory } from '../../../openapi/inventory/api-inventory'
import type { ButtonAction } from '../action-buttons'

export const capabilityGroupIds = ['design', 'test', 'scenario', 'quality', 'advanced'] as const
export type CapabilityGroupId = (typeof capabilityGroupIds)[number]

interface CapabilityAction {
  group: CapabilityGroupId
  /** How many endpoints the document must have. */
  endpoints: number
  needsRef?: true
  desktopOnly?: true
}

/** What a menu may offer. */
const actions: Partial<Record<ButtonAction, CapabilityAction>> = {
  'design.extend': { group: 'design', endpoints: 0 },
  'design.yaml': { group: 'design', endpoints: 0 },
  'test.single': { group: 'test', endpoints: 1 },
  'debug.open': { group: 'test', endpoints: 1, needsRef: true },
  'scenario.plan': { group: 'scenario', endpoints: 1 },
  'scenario.run': { group: 'scenario', endpoints: 2 },
  'docs.open': { group: 'quality', endpoints: 1 },
  'docs.generate': { group: 'quality', endpoints: 1 },
  'ci.guide': { group: 'quality', endpoints: 1 },
  'datamodel.open': { group: 'advanced', endpoints: 0 },
  'mock.start': { group: 'advanced', endpoints: 1, desktopOnly: true },
}

/** Where the menu is shown. */
export interface MenuPlace {
  /** In a browser tab some things can't be done. */
  desktop: boolean
  /** Without a model, what needs none comes first. */
  hasModel?: boolean
}

/** What is said of an action; nothing when this document or this place has no use for it. */
export function availableCapability(
  action: string,
  { endpointCount }: Pick<ApiInventory, 'endpointCount'>,
  { desktop }: MenuPlace,
): (CapabilityAction & { id: ButtonAction }) | undefined {
  const known = Object.hasOwn(actions, action) ? actions[action as ButtonAction] : undefined
  if (!known || endpointCount < known.endpoints || (known.desktopOnly && !desktop)) return undefined
  return { ...known, id: action as ButtonAction }
}
