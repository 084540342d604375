import { newId } from '../../base/id'
import type { Conversation } from '../../chat/conversation/conversation'
import { isRunning } from '../../chat/conversation/conversation-state'
import { i18n } from '../../locales/i18n'
import type { ScenarioFailure } from '../../scenario/model/run/scenario-failure'
import { documentState } from '../document-text'

/** Makes a failed step the task of the conversation, and asks what is wrong with it. */
export function debugScenario(
  conversation: Conversation,
  failure: ScenarioFailure,
  ask: (text: string, about: { isOwn: true }) => void,
): void {
  const { store, say } = conversation
  if (isRunning(store.getState(), 'request')) return
  const { ref, stepName, scenarioName } = failure
  const { version, fingerprint } = documentState(conversation)
  store.setState({
    workingTask: {
      id: newId(),
      type: 'scenario-debug',
      mode: 'focused',
      target: ref,
      status: 'planning',
      acceptedChanges: 0,
      rejectedChanges: 0,
      intent: `Diagnose and fix the failed scenario step ${ref}`,
      baseSpecVersion: version,
      specFingerprint: fingerprint,
      scenarioDebug: failure,
    },
  })
  const text = i18n.t('aiChat.scenarioFlow.diagnoseFailure', {
    step: stepName?.trim() || ref,
    scenario: scenarioName,
  })
  say(text)
  ask(text, { isOwn: true })
}
