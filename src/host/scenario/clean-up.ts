import { parseOperationRef } from '../../openapi/operation-ref'
import { collectPlaceholders } from '../../scenario/model/flow/placeholders'
import { type ScenarioStep, stepRef } from '../../scenario/model/plan/scenario-plan'
import type { ReportStep } from '../../scenario/model/run/scenario-report'

/** What one run has made, so that it leaves nothing behind when it fails halfway. */
export class CleanUp {
  /** The variables that tell what was made. */
  private readonly made = new Set<string>()
  private readonly done = new Set<ScenarioStep>()

  note(step: ScenarioStep, { response, extracted = {} }: Pick<ReportStep, 'response' | 'extracted'>): void {
    this.done.add(step)
    const isMade = response !== undefined && response.status >= 200 && response.status < 300
    if (isMade && parseOperationRef(stepRef(step))?.method === 'post') {
      for (const name of Object.keys(extracted)) this.made.add(name)
    }
  }

  /** Whether a step deletes something that this run has made: the last thing that its path names. */
  isFor(step: ScenarioStep): boolean {
    const { method, path = '' } = parseOperationRef(stepRef(step)) ?? {}
    const [, parameter = ''] = /\{([^{}]+)\}[^{}]*$/.exec(path) ?? []
    const names = collectPlaceholders(step.request?.values?.path?.[parameter])
    const isOurs = names.length > 0 && names.every((name) => this.made.has(name))
    return method === 'delete' && isOurs && !this.done.has(step)
  }
}
