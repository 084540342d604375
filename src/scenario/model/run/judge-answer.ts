import { errorText } from '../../../base/error-text'
import { fillBraces, type ValueFor } from '../../../base/names-in-braces'
import { type Refusal, withoutRefusal } from '../../../openapi/judge/refusal'
import {
  type Finding,
  finding,
  type Judgement,
  statusFinding,
  verdictOf,
} from '../../../openapi/judge/verdict'
import type { CheckedAnswer } from '../checks/check-kind'
import type { ScenarioExtract, ScenarioRequest } from '../plan/scenario-plan'
import { writtenValue } from '../written-value'
import { bodyOf, headerOf } from './answer'
import { checkAssertion } from './check-assertion'
import { valueAtJsonPath } from './json-path'
import type { CheckedAssertion, ReportResponse, ReportStep } from './scenario-report'

type Outcome = Required<Pick<ReportStep, 'status' | 'assertions' | 'extracted'>> & Pick<ReportStep, 'error'>

/** An answer, and what is known of it beside the plan. */
export interface JudgedAnswer extends CheckedAnswer {
  /** By the document. */
  judgement: Judgement
  /** What the step's script has checked. */
  tested?: readonly CheckedAssertion[]
}

/** What an answer means for its step: whether it is right, and what the next steps get from it. */
export function judgeAnswer(request: ScenarioRequest, answer: JudgedAnswer, valueFor: ValueFor): Outcome {
  const { assertions = [], extract = [] } = request
  const { judgement, tested = [], ...given } = answer
  const checked = [...assertions.map((assertion) => checkAssertion(assertion, given, valueFor)), ...tested]
  const { extracted, problems } = extractAll(extract, answer.response, valueFor)
  const { refusal } = judgement
  const isExpected = refusal !== undefined && expects(request, refusal, answer, valueFor)
  // What somebody asks for on purpose, the document may have no word for.
  const isNamed = assertions.some(({ assert }, index) => assert === 'status' && checked[index]!.passed)
  const findings = judgement.findings.filter(({ name }) => !(isExpected || isNamed) || name !== statusFinding)
  const told = {
    assertions: [...checked, ...findings.filter(isWorthTelling).map(asAssertion)],
    extracted,
  }
  if (refusal && !isExpected) {
    // What an answer lacks, it mostly lacks because of that.
    const error = [refusal.reason, ...problems].join(': ')
    return { status: verdictOf({ findings, refusal }), ...told, error }
  }
  const own = [...checked.filter(({ passed }) => !passed).map(({ name }) => name), ...problems]
  return {
    status: verdictOf({ findings: [...findings, finding('the plan', own)] }),
    ...told,
    ...(problems.length > 0 && { error: problems.join(' ') }),
  }
}

/** A finding about the document as a report tells it. */
export const asAssertion = ({ name, passed, problems, unchecked, isFlawed }: Finding): CheckedAssertion => ({
  name,
  passed,
  ...(problems && { error: problems.join('\n') }),
  ...(unchecked && { unchecked: unchecked.join('\n') }),
  ...(isFlawed && { isFlawed }),
})

const isWorthTelling = ({ passed, unchecked }: Finding): boolean => !passed || unchecked !== undefined

/** A refusal is wanted where a check holds that would not hold without it, or where the step's script speaks of it. */
function expects(
  { assertions = [], scripts }: ScenarioRequest,
  refusal: Refusal,
  { response, durationMs, tested = [] }: JudgedAnswer,
  valueFor: ValueFor,
): boolean {
  const { text: _, ...accepted } = withoutRefusal({ ...response, body: bodyOf(response) }, refusal)
  const holds = (each: ReportResponse) => (assertion: (typeof assertions)[number]) =>
    checkAssertion(assertion, { response: each, durationMs }, valueFor).passed
  if (assertions.filter(holds(response)).some((assertion) => !holds(accepted)(assertion))) return true
  const script = scripts?.test ?? ''
  return (
    tested.some(({ passed }) => passed) && (script.includes(refusal.sign) || /\.to\.be\.\w+/.test(script))
  )
}

function extractAll(extract: readonly ScenarioExtract[], response: ReportResponse, valueFor: ValueFor) {
  const extracted: Record<string, string> = {}
  const problems: string[] = []
  for (const each of extract) {
    try {
      extracted[each.name] = extractedText(each, response, valueFor)
    } catch (error) {
      problems.push(errorText(error))
    }
  }
  return { extracted, problems }
}

/** Fails where there is nothing: the next step would fail without a visible cause. Null is a value, and written as none. */
function extractedText(extract: ScenarioExtract, response: ReportResponse, valueFor: ValueFor): string {
  const { name, from } = extract
  if (from === 'status') return String(response.status)
  const place = fillBraces(from === 'header' ? extract.key : extract.path, valueFor)
  const value =
    from === 'header' ? headerOf(response.headers, place) : valueAtJsonPath(bodyOf(response), place)
  if (value === undefined) {
    throw new Error(
      `The answer has no ${from === 'header' ? 'header ' : ''}${place} for the variable "${name}".`,
    )
  }
  return writtenValue(value)
}
