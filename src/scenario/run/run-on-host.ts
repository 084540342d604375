import { errorText } from '../../base/error-text'
import { newId } from '../../base/id'
import { inSteps } from '../../base/steps'
import { granted } from '../../bridge/answers'
import { credentialHome } from '../../documents/credentials/credential-home'
import type { OpenApiDocument } from '../../openapi/document'
import { rememberSecrets, secretsOfPage } from '../../platform/secrets-of-page'
import { settingsService } from '../../platform/settings/settings-service'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import type { ScenarioDefinition } from '../model/plan/scenario-plan'
import { addAssertionEvidence } from '../model/run/assertion-evidence'
import { openReport, secretsOfReport } from '../model/run/mask-secrets'
import type { RunConfig } from '../model/run/run-config'
import { createRunState, openRunState, reduceRunState, type ScenarioRunState } from '../model/run/run-state'
import type { ScenarioReport } from '../model/run/scenario-report'

export interface ScenarioRun {
  plan: ScenarioDefinition
  document: OpenApiDocument
  serverUrl?: string
  documentId: string
  /** As whom each step goes out, with the secrets of that; asked again while the run lasts, as tokens end. */
  signIn: () => Promise<{ signIns: readonly (AuthConfig | null)[]; secrets: readonly string[] }>
  /** What must not stand in the report, whatever its name there. */
  secrets: readonly string[]
  signal: AbortSignal
  /** Told at once, then as often as an eye can follow, and when it is over. */
  onProgress: (state: ScenarioRunState) => void
}

const frame = 60
const signInPause = 10_000

/** Runs a plan. Answers its report without the secrets, also when somebody stopped it; nothing where there is none. */
export async function runOnHost(run: ScenarioRun): Promise<ScenarioReport | undefined> {
  const { plan, document: spec, serverUrl, signal, onProgress } = run
  const api = window.scenarioApi!
  const jobId = newId()
  let state = createRunState(jobId, plan)
  let timer: ReturnType<typeof setTimeout> | undefined
  const tell = () => {
    clearTimeout(timer)
    timer = undefined
    onProgress(state)
  }
  tell()
  const unsubscribe = api.onEvent((told) => {
    if (told.jobId !== jobId) return
    state = reduceRunState(state, { type: 'event', event: told.event })
    timer ??= setTimeout(tell, frame)
  })
  const cancel = () => void api.cancel(jobId).catch(() => {})
  signal.addEventListener('abort', cancel)
  const signIn = async () => {
    const { signIns, secrets } = await run.signIn()
    // The next question to a model may tell of this run.
    rememberSecrets(secrets)
    return { signIns, secrets }
  }
  const renew = async () => {
    const { signIns } = await signIn()
    if (signIns.some((auth) => auth?.oauth2Token?.expiresAt)) await api.signIn({ jobId, signIns })
  }
  // A step whose token can't be renewed hears so from its server.
  const renewing = setInterval(() => void renew().catch(() => {}), signInPause)
  try {
    const { signIns, secrets } = await signIn()
    rememberSecrets(run.secrets)
    const home = await credentialHome(run.documentId, {
      document: spec,
      secrets: [...secrets, ...run.secrets],
    })
    const config = runConfig(serverUrl)
    const answer = api.run({ jobId, scenario: plan, spec, config, signIns, home })
    // Whoever has stopped it while it was signing in: the host did not know of it yet.
    if (signal.aborted) cancel()
    const found = addAssertionEvidence(granted(await answer).report, plan)
    rememberSecrets(await inSteps(secretsOfReport(found)))
    const report = await inSteps(openReport(found, await secretsOfPage()))
    state = reduceRunState(state, { type: 'report', report })
    return report
  } catch (error) {
    state = reduceRunState(state, { type: 'fail', error: errorText(error) })
    return undefined
  } finally {
    clearInterval(renewing)
    unsubscribe()
    signal.removeEventListener('abort', cancel)
    state = openRunState(state, await secretsOfPage())
    tell()
  }
}

/** As the application's settings are when it begins. */
function runConfig(serverUrl: string | undefined): RunConfig {
  const settings = settingsService.getSettings()
  const { requestTimeoutMs, followRedirects, maxRedirects, disableCookies, protocolVersion } = settings
  return {
    timeout: requestTimeoutMs > 0 ? requestTimeoutMs : 30_000,
    ...(serverUrl && { serverUrl }),
    requester: { followRedirects, maxRedirects, disableCookies, protocolVersion },
  }
}
