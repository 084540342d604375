import type { ApiInventory, InventoryEndpoint } from '../../../openapi/inventory/api-inventory'
import { groupEndpointsByResource } from '../../../openapi/inventory/digest'
import { firstPlainSegment } from '../../../openapi/inventory/endpoint-path'
import type { Translate } from '../../../request/model/translate'
import type { ButtonAction } from '../action-buttons'
import type { CapabilityCard, CapabilityItem } from '../cards'
import { availableCapability, type MenuPlace } from './capability-actions'
import { mostItemsOfGroup } from './parse-capability-menu'

/** What needs no model, the most useful first. */
const worthSeeing: ButtonAction[] = [
  'test.single',
  'design.extend',
  'scenario.run',
  'ci.guide',
  'mock.start',
  'design.yaml',
]

/** A menu made of nothing but the inventory: it needs no model, and always succeeds. */
export function fallbackCapabilityMenu(
  inventory: ApiInventory,
  place: MenuPlace,
  t: Translate,
): Omit<CapabilityCard, 'cardId'> {
  const { endpointCount: count, endpoints, tags } = inventory
  const text = (key: string, values?: Record<string, unknown>) => t(`aiChat.capability.${key}`, values)

  /** Marks what can't be done without one. */
  const byModel = { badge: t('aiModel.title') }

  /** Nobody listens to a description without a model. */
  const canDescribe = place.hasModel !== false

  const groups = new Map<string, CapabilityItem[]>()
  let made = 0
  const offer = (action: ButtonAction, title: string, more: Partial<CapabilityItem> = {}) => {
    const id = availableCapability(action, inventory, place)?.group
    if (!id) return
    const items = groups.get(id) ?? []
    groups.set(id, items)
    if (items.length < mostItemsOfGroup) {
      items.push({ itemId: `fallback-item-${made++}`, action, title, refs: [], ...more })
    }
  }

  if (count === 0) {
    offer('design.extend', text('firstTitle'), {
      ...(canDescribe && { detail: text('firstDetail') }),
      recommended: true,
    })
  } else offer('design.extend', text('extendTitle'), { detail: text('extendDetail') })
  offer('design.yaml', text('editYaml'))
  const readable = endpoints.filter(({ method }) => method === 'GET')
  const isTestFirst = count === 1 || !canDescribe
  for (const [at, { id, summary }] of (readable.length > 0 ? readable : endpoints).slice(0, 3).entries()) {
    // Among others, a name alone does not tell what is done with it.
    const name = canDescribe ? summary : summary && text('testRef', { ref: summary })
    offer('test.single', name ?? text('testRef', { ref: id }), {
      refs: [id],
      ...(isTestFirst && at === 0 && { recommended: true }),
    })
  }
  if (count > 1) {
    const refs = suggestedChain(endpoints)
    const offerPlan = () =>
      offer('scenario.plan', text('planScenarioTitle'), {
        detail: text('planScenarioDetail'),
        ...(!isTestFirst && { recommended: true }),
        ...byModel,
      })
    if (!isTestFirst) offerPlan()
    if (refs.length > 1) {
      offer('scenario.run', text('runSuggested'), { refs, badge: text('stepsBadge', { count: refs.length }) })
    }
    if (isTestFirst) offerPlan()
  }
  offer('docs.open', text('browseDocs'), { detail: text('browseDocsDetail') })
  offer('docs.generate', text('improveDocs'), { detail: text('improveDocsDetail'), ...byModel })
  offer('ci.guide', t('ci.title'), { detail: text('ciDetail') })
  if (count > 0) offer('datamodel.open', text('genDatabase'), { detail: text('genDatabaseDetail') })
  offer('mock.start', text('startMock'), { detail: text('startMockDetail') })

  const items = Array.from(groups.values()).flat()
  const first = worthSeeing.flatMap((action) => items.find((item) => item.action === action)?.itemId ?? [])

  const title = inventory.title === 'Untitled API' ? text('untitledApi') : inventory.title
  const subjects = tags.length || new Set(endpoints.map(({ path }) => firstPlainSegment(path))).size
  return {
    type: 'capability',
    greeting:
      count > 0
        ? text(subjects > 1 ? 'greetingSummary' : 'greetingCount', {
            title,
            count,
            groups: text('groupCount', { count: subjects }),
          })
        : text('greetingEmpty', { title }),
    ...(canDescribe && { subtitle: text(count > 0 ? 'subtitlePick' : 'subtitleDescribe') }),
    groups: Array.from(groups, ([id, items]) => ({ id, items })),
    ...(!canDescribe && { first: first.slice(0, 4) }),
    fallback: true,
  }
}

/** Of a document whose text has to be mended before anything else. */
export const repairMenu = (t: Translate): Omit<CapabilityCard, 'cardId'> => ({
  type: 'capability',
  greeting: t('spec.cannotParse'),
  subtitle: t('apiNavigator.fixYaml'),
  groups: [
    {
      id: 'design',
      items: [
        {
          itemId: 'fallback-item-0',
          action: 'design.yaml',
          title: t('aiChat.capability.editYaml'),
          refs: [],
          recommended: true,
        },
      ],
    },
  ],
  fallback: true,
})

const signUp = /register|sign-?up|create-account/i
const logIn = /login|signin|sign-in|token|auth/i
const order = ['POST', 'GET', 'PATCH', 'PUT', 'DELETE']
const rank = ({ method }: InventoryEndpoint) =>
  order.includes(method) ? order.indexOf(method) : order.length

/** Endpoints that are worth calling one after the other. */
function suggestedChain(endpoints: readonly InventoryEndpoint[]): string[] {
  const first = (words: RegExp) => endpoints.find(({ path }) => words.test(path))?.id
  const entry = [first(signUp), first(logIn)].filter((id) => id !== undefined)
  const distinct = [...new Set(entry)]
  if (distinct.length > 1) return distinct

  const [largest = []] = [...groupEndpointsByResource(endpoints).values()].sort(
    (one, other) => other.length - one.length,
  )
  return largest
    .toSorted((one, other) => rank(one) - rank(other) || one.path.localeCompare(other.path))
    .slice(0, 4)
    .map(({ id }) => id)
}
