import { errorText } from '../../../base/error-text'
import { fillBraces, type ValueFor } from '../../../base/names-in-braces'
import type { CheckedAnswer } from '../checks/check-kind'
import type { ScenarioExtract, ScenarioRequest } from '../plan/scenario-plan'
import { writtenValue } from '../written-value'
import { bodyOf, headerOf } from './answer'
import { checkAssertion } from './check-assertion'
import { valueAtJsonPath } from './json-path'
import type { CheckedAssertion, ReportResponse, ReportStep } from './scenario-report'

type Verdict = Required<Pick<ReportStep, 'status' | 'assertions' | 'extracted'>> & Pick<ReportStep, 'error'>

/** An answer, and what is known of it beside the plan. */
export interface JudgedAnswer extends CheckedAnswer {
  /** What the server says against the request. */
  refusal?: string
  /** What the step's script has checked. */
  tested?: readonly CheckedAssertion[]
}

/** What an answer means for its step: whether it is what the plan wants, and what the next steps get from it. */
export function judgeAnswer(
  { assertions = [], extract = [] }: ScenarioRequest,
  answer: JudgedAnswer,
  valueFor: ValueFor,
): Verdict {
  const { refusal, tested = [] } = answer
  const extracted: Record<string, string> = {}
  const problems: string[] = []
  for (const each of extract) {
    try {
      extracted[each.name] = extractedText(each, answer.response, valueFor)
    } catch (error) {
      problems.push(errorText(error))
    }
  }
  const checked = [...assertions.map((assertion) => checkAssertion(assertion, answer, valueFor)), ...tested]
  // Where nothing else says what is right, the server does. What an answer lacks, it mostly lacks because of that.
  const isRefused = refusal !== undefined && (checked.length === 0 || problems.length > 0)
  const error = [isRefused && refusal, problems.join(' ')].filter(Boolean).join(': ')
  const hasPassed = !error && checked.every(({ passed }) => passed)
  return {
    status: hasPassed ? 'passed' : 'failed',
    assertions: checked,
    extracted,
    ...(error && { error }),
  }
}

/** Fails where there is nothing: the next step would fail without a visible cause. */
function extractedText(extract: ScenarioExtract, response: ReportResponse, valueFor: ValueFor): string {
  const { name, from } = extract
  if (from === 'status') return String(response.status)
  const place = fillBraces(from === 'header' ? extract.key : extract.path, valueFor)
  const value =
    from === 'header' ? headerOf(response.headers, place) : valueAtJsonPath(bodyOf(response), place)
  if (value === undefined || value === null) {
    throw new Error(
      `The answer has no ${from === 'header' ? 'header ' : ''}${place} for the variable "${name}".`,
    )
  }
  return writtenValue(value)
}
