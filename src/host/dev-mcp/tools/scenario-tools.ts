/*
 * Lets an agent check, run, save, list, read and delete scenarios. Whatever is to be run or saved
 * first passes checkScenario, and problems end the call before anything is sent or stored. Saved
 * scenarios belong to the path of the document, and their secrets are taken out before they are
 * written, so a run has to be given them again. The report of a run is masked first, then
 * shortened to one line for each step and the details of a few failures.
 */
import { clipped } from '../../../base/clipped'
import { recordOf } from '../../../base/record'
import { patienceMs } from '../../../openapi/judge/verdict'
import { scenarioReportCard } from '../../../scenario/model/cards/report-card'
import { maskReport } from '../../../scenario/model/run/mask-secrets'
import type { ReportStep, ScenarioReport } from '../../../scenario/model/run/scenario-report'
import { takesSignIn } from '../../../scenario/model/run/step-sign-in'
import { runScenario } from '../../scenario/run-scenario'
import { routed } from '../../settings/stored-transport'
import { fromParameter, pageOf, startWithin, textPage } from '../answer-size'
import { chosenBackend, homeOfBackend, withHint } from '../call-backend'
import { checkScenario } from '../scenarios/read-scenario'
import { SavedScenarios } from '../scenarios/saved-scenarios'
import { scenarioSchema } from '../scenarios/scenario-schema'
import { withoutSecretValues } from '../scenarios/without-secret-values'
import { authOf, sameAuth } from '../sign-in'
import { baseUrlParameter, secondsParameter, type Tool, type ToolContext, usualSeconds } from '../tool'

const mostFailures = 5
/**
 * For each body by itself: a failure can show one of the request and one of the answer.
 */
const longestBody = 2000

const name = { type: 'string', minLength: 1, maxLength: 200, description: 'The name of a saved scenario.' }

/** All tools are told to an agent at once: it reads the whole schema with one of them. */
const sameScenario = { type: 'object', description: 'A scenario, written as validate_scenario takes it.' }

/**
 * Both the folder and the document's path go in, so scenarios of another document are neither
 * listed nor found by name.
 */
const savedFor = ({ folder, specification }: ToolContext) => new SavedScenarios(folder, specification.path)

export const scenarioTools: Tool[] = [
  {
    name: 'validate_scenario',
    description:
      'Check a scenario against the document without sending requests: its operations, its assertions, and where each value comes from.',
    parameters: { scenario: scenarioSchema },
    required: ['scenario'],
    effect: 'reads',
    async run({ scenario }, { specification }) {
      const { problems, needs, unused } = checkScenario(scenario, await specification.document())
      // Open needs don't make a scenario invalid. They are values that the caller has to bring to
      // the run.
      return { valid: problems.length === 0, problems, needs, unused }
    },
  },
  {
    name: 'run_scenario',
    description:
      'Send the requests of a scenario one after the other, and tell what became of each step. Name a saved scenario, or give a new one. Of the first failures it tells request and answer.',
    parameters: {
      scenario: sameScenario,
      name,
      variables: {
        type: 'object',
        additionalProperties: { type: 'string' },
        description: 'Values for this run alone, such as passwords: what validate_scenario lists as "needs".',
      },
      auth: sameAuth,
      baseUrl: baseUrlParameter,
      seconds: secondsParameter,
    },
    effect: 'destroys',
    async run({ scenario, name, variables, auth, baseUrl, seconds }, context, signal) {
      // Both sides are equal when neither is given and also when both are, so this one comparison
      // refuses the two cases.
      if ((scenario === undefined) === (name === undefined)) {
        throw new Error('Give either a scenario, or the name of a saved one.')
      }
      const document = await context.specification.document()
      const given = scenario ?? (await savedFor(context).read(String(name)))
      // A saved scenario is checked like a new one: the document may have changed since it was
      // saved. The variables go in here, so "needs" holds only what is still without a value.
      const checked = checkScenario(given, document, recordOf(variables) as Record<string, string>)
      refuseProblems(checked.problems)
      if (checked.needs.length > 0) {
        throw new Error(`Nothing was sent. Give "variables" a value for ${checked.needs.join(', ')}.`)
      }
      const { engine, folder } = context
      const config = {
        timeout: patienceMs,
        serverUrl: chosenBackend(document, context, baseUrl),
        requester: {},
      }
      const signIn = authOf(auth)
      // One entry for each step, in the same order, and null where the sign-in does not apply.
      // Without "auth" all are null.
      const signIns = checked.scenario.steps.map((step) =>
        signIn && takesSignIn(step, signIn) ? signIn : null,
      )
      // Kept apart from the caller's signal, so that the answer can say "stopped" for the time
      // limit alone and not when the caller cancelled.
      const timeOut = AbortSignal.timeout(Number(seconds ?? usualSeconds) * 1000)
      const report = await runScenario(
        { scenario: checked.scenario, spec: document, config, signIns },
        await routed({ engine, folder, home: homeOfBackend(document, context) }, folder),
        AbortSignal.any([signal, timeOut]),
        () => {},
      )
      // A run that was cut short is told as well: its report has the steps that were finished by
      // then.
      return { ...(timeOut.aborted && { stopped: 'The time for one run was over.' }), ...inShort(report) }
    },
  },
  {
    name: 'save_scenario',
    description:
      'Check a scenario and save it for later runs, in place of one with the same name. Passwords and tokens are not saved: they become variables, which each run is given.',
    parameters: { name, scenario: sameScenario },
    required: ['name', 'scenario'],
    effect: 'acts',
    async run({ name, scenario }, context) {
      const document = await context.specification.document()
      const { scenario: read, problems } = checkScenario(scenario, document)
      // Only problems stop the saving. A scenario with open needs may be saved, as each run brings
      // its own values.
      refuseProblems(problems)
      const saved = withoutSecretValues(read, document)
      await savedFor(context).save(String(name), saved)
      // Checked again after the secrets are out, because each of them has become a variable: a
      // password written out in the given scenario shows up in "needs" only now.
      return { saved: name, steps: saved.steps.length, needs: checkScenario(saved, document).needs }
    },
  },
  {
    name: 'list_scenarios',
    description: 'Browse the saved scenarios of this document, the last changed ones first.',
    parameters: { from: fromParameter },
    effect: 'reads',
    async run({ from }, context) {
      const saved = await savedFor(context).list()
      const listed = saved.map(({ name, updatedAt, scenario }) => ({
        name,
        steps: scenario.steps.length,
        updatedAt,
      }))
      return pageOf(listed, from)
    },
  },
  {
    name: 'get_scenario',
    description: 'Read a saved scenario with all its steps, as run_scenario and save_scenario take it.',
    parameters: { name, from: fromParameter },
    required: ['name'],
    effect: 'reads',
    async run({ name, from }, context) {
      // The text may be longer than one page. Then a caller has to go on with "from", and only the
      // pages together are JSON that run_scenario can take.
      return textPage(JSON.stringify(await savedFor(context).read(String(name)), null, 1), from)
    },
  },
  {
    name: 'delete_scenario',
    description: 'Delete a saved scenario.',
    parameters: { name },
    required: ['name'],
    effect: 'destroys',
    async run({ name }, context) {
      await savedFor(context).delete(String(name))
      return { deleted: name }
    },
  },
]

/**
 * Puts all problems into one error, so that they can be mended in one go.
 */
function refuseProblems(problems: string[]): void {
  if (problems.length > 0) throw new Error(`The scenario has to be mended first.\n${problems.join('\n')}`)
}

/** Each step once, however often it ran; of the first failures what is needed to understand them. */
function inShort(told: ScenarioReport) {
  // Comes before everything else, since all that is told below is taken from the masked report.
  // Using the unmasked one further down would let tokens out.
  const report = maskReport(told)
  // The card has one entry for each step, while report.steps below is the source of the failures.
  // The two empty texts do not reach the answer, which takes only these three fields.
  const { status, summary, steps } = scenarioReportCard('', report, '')
  // Steps that were not run are no failures here: they still stand in the list of steps, but have
  // no request or answer to explain anything.
  const failures = report.steps.filter((step) => !step.notRun && step.status !== 'passed')
  return {
    status,
    summary,
    steps: steps.map(({ ref, status, assertions, assertionsFailed, totalIterations }) => ({
      ref,
      status,
      assertions,
      ...(assertionsFailed > 0 && { assertionsFailed }),
      ...(totalIterations && { runs: totalIterations }),
    })),
    failures: failures.slice(0, mostFailures).map(failureOf),
    ...(failures.length > mostFailures && { moreFailures: failures.length - mostFailures }),
  }
}

/**
 * The index counts from 0 and the answer from 1, as the problems of checkScenario do, so the third
 * step is 3 in both.
 */
function failureOf({ index, ref, error, assertions = [], request, response }: ReportStep) {
  // A text is shown as it is, anything else as JSON. JSON.stringify gives undefined for a missing
  // body, which then becomes an empty text.
  const shown = (body: unknown) =>
    startWithin(typeof body === 'string' ? body : (JSON.stringify(body) ?? ''), longestBody)
  // An assertion that could not be judged is listed even if it counts as passed, with a sentence
  // saying so. A step that failed without any assertion has an empty list here and tells its cause
  // in "error".
  return {
    step: index + 1,
    ref,
    ...(error && { error: clipped(withHint(error), 500) }),
    problems: assertions
      .filter(({ passed, unchecked }) => !passed || unchecked)
      .map(({ name, error, unchecked }) =>
        clipped(`${name}: ${error ?? `nobody here can judge ${unchecked}`}`, 500),
      ),
    ...(request && { request: { method: request.method, url: request.url, body: shown(request.body) } }),
    ...(response && { response: { status: response.status, body: shown(response.body) } }),
  }
}
