import type { EndpointLocation } from '../../openapi/move-operation'
import { formatOperationRef } from '../../openapi/operation-ref'
import type { Translate } from '../../request/model/translate'
import type { ActionButton } from './action-buttons'
import type { ActionCard } from './cards'
import type { WorkingTask } from './chat-session'
import { parseTarget } from './proposal/focused-scope'
import { countImplementedPlanEndpoints, isImplemented, type PlannedEndpoint } from './reply/endpoint-plan'

export interface FinishedWork {
  task?: WorkingTask
  /** The endpoints that were to be designed. */
  plan: readonly PlannedEndpoint[]
  document: unknown
  /** In a browser tab no mock server can start. */
  desktop: boolean
}

const refOf = ({ method, path }: EndpointLocation): string => formatOperationRef(method, path)
const madeOf = (plan: readonly PlannedEndpoint[]) => plan.filter(({ edited }) => !edited)
const targetOf = (task: WorkingTask | undefined) =>
  task?.mode === 'focused' && task.target ? (parseTarget(task.target) ?? 'unclear') : undefined

/** What to do next, once what the assistant was asked for stands in the document. */
export function buildCompletionCard(
  { task, plan, document, desktop }: FinishedWork,
  t: Translate,
): ActionCard | undefined {
  const text = (key: string, values?: Record<string, unknown>) => t(`aiChat.completion.${key}`, values)
  const always: ActionButton[] = [
    { label: text('viewDocumentation'), route: '/docs' },
    { label: text('improveDocumentation'), action: 'docs.generate' },
    ...(desktop ? [{ label: text('startMockServer'), action: 'mock.start' } as const] : []),
    { label: text('viewDataModel'), route: '/models' },
  ]
  const testOne = (ref: string): ActionButton => ({
    label: text('testEndpoint'),
    action: 'test.single',
    refs: [ref],
  })

  const target = targetOf(task)
  if (target) {
    if (target === 'unclear' || !isImplemented(document, target)) return undefined
    const ref = refOf(target)
    return {
      type: 'action',
      title: text('endpointReadyTitle'),
      description: text('endpointReadyDescription', { ref }),
      actions: [testOne(ref), { label: text('planScenario'), action: 'scenario.plan' }, ...always],
    }
  }
  const made = madeOf(plan)
  const count = made.length
  if (count === 0 || countImplementedPlanEndpoints(plan, document) < plan.length) return undefined
  const refs = made.map(refOf)
  const testAll: ActionButton = {
    label: text('runScenarioTest'),
    action: 'scenario.run',
    // They stand in the order of the design, which is none to run them in.
    goal: `Test a realistic business flow from start to end. Choose what it needs among the designed endpoints: ${refs.join(', ')}.`,
  }
  return {
    type: 'action',
    title: text('designCompleteTitle'),
    description: text('designCompleteDescription', { count }),
    actions: [count === 1 ? testOne(refs[0]!) : testAll, ...always],
  }
}

/** The same for work that was finished before: its card was offered then. */
export function completionCardKey(
  task: WorkingTask | undefined,
  plan: readonly PlannedEndpoint[],
): string | undefined {
  const target = targetOf(task)
  if (target && target !== 'unclear') return `focused:${task!.id}`
  const made = madeOf(plan)
  return made.length > 0 ? `guided:${made.map(refOf).sort().join('|')}` : undefined
}
