import { connectModel, useAiBackend } from '../../ai/ai-backend'
import { onOfficialSite } from '../../base/web-addresses'
import { openEnvironmentDialog } from '../../documents/environment/open-environment-dialog'
import { goTo } from '../../platform/navigation'
import { openExternal } from '../../platform/open-external'
import { openSettings } from '../../platform/open-settings'
import { showDocument } from '../show-document'
import type { ButtonParts } from './button-actions'

const downloadPage = onOfficialSite('/download')

const actions: Record<string, (parts: Pick<ButtonParts, 'stage' | 'scenarios'>, subject: string) => unknown> =
  {
    'open-environment': (_, names) => openEnvironmentDialog({ missing: names.split(', ').filter(Boolean) }),
    // A model of the user's own has a dialog of its own.
    'open-ai-settings': () =>
      (useAiBackend.getState().backend?.kind === 'service' ? openSettings : connectModel)(),
    'switch-yaml': ({ stage }) => showDocument(stage, 'yaml'),
    'switch-visual': ({ stage }) => showDocument(stage, 'visual'),
    'open-debug': () => goTo('/test'),
    'open-mock': () => goTo('/mock'),
    'run-plan': ({ scenarios }, planCardId) => scenarios.run(planCardId),
    'restore-plan': ({ scenarios }, planCardId) => scenarios.restorePlan(planCardId),
    'run-anyway': ({ scenarios }, planCardId) => scenarios.run(planCardId, true),
    'download-desktop': () => downloadPage && openExternal(downloadPage),
  }

/** Does what a button below an answer says. What it is about may stand behind a colon. */
export function doMessageAction(id: string, parts: Pick<ButtonParts, 'stage' | 'scenarios'>): void {
  const [, name = id, subject = ''] = /^([^:]*):(.*)$/.exec(id) ?? []
  if (Object.hasOwn(actions, name)) actions[name]!(parts, subject)
}
