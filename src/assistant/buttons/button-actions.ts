/*
 * Carries out the button that the assistant offers: it navigates, runs a command, exports, plans
 * or runs a scenario, or sends a prepared request to the model. The returned function picks a
 * handler by the button's action and does not wait for it. Handlers for commands and downloads
 * therefore catch their own failures and put the outcome into the conversation's store as `status`
 * or `error`. Scenario work is passed on to the scenario flow.
 */
import { hasModel } from '../../ai/ai-backend'
import { errorText } from '../../base/error-text'
import type { Conversation } from '../../chat/conversation/conversation'
import type { ButtonAction, SemanticButton } from '../../chat/model/action-buttons'
import { tabActions } from '../../debugger/tabs/workspace-tabs'
import { findOperationNode, getActiveSpec } from '../../documents/active-document/active-spec'
import { currentOperation, openInText } from '../../documents/active-document/current-operation'
import { readDocument } from '../../documents/read-document'
import { i18n } from '../../locales/i18n'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import { parseOperationRef } from '../../openapi/operation-ref'
import { goTo } from '../../platform/navigation'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { useViewModeStore } from '../../platform/panels/view-mode-store'
import { downloadDocs } from '../../reference/docs-tool/download-docs'
import { stepRef } from '../../scenario/model/plan/scenario-plan'
import { isReportLanguage } from '../../scenario/model/report/report-languages'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { documentText } from '../document-text'
import type { ScenarioFlow } from '../scenarios/scenario-flow'
import type { Stage } from '../stage'
import { runCommand } from '../tools/terminal-tools'

export interface ButtonParts {
  stage: Stage
  scenarios: ScenarioFlow
  /**
   * The title is the label of the pressed button, which goes along with the longer text.
   */
  sendPrepared: (text: string, title: string) => void
}

const extendDesign =
  'Based on the current spec, propose the most valuable next endpoints or schemas to add, one focused step at a time.'

const writeDocs =
  'Complete the API documentation inside the document: a missing "info.description", operation summaries and descriptions, parameter descriptions, request-body and response descriptions, schema and tag descriptions. Ground every description strictly in what the document already defines: paths, methods, parameters, schemas, status codes and security. Never invent behavior, fields, status codes or examples, and do not overwrite descriptions that the user wrote. Propose the changes as patch cards for review.'

/**
 * Starts with a space because it is appended directly to `writeDocs`. For the single ref `POST
 * /say` the request ends in "define them: POST /say."
 */
const exceptFor = (refs: readonly string[]) =>
  ` Work only on HTTP operations, info, tags and schemas. Change nothing and propose no patch card for these operations, whose "x-protocol" extensions already define them: ${refs.join(', ')}.`

/** Does what a button of the assistant names. */
export function createButtonActions(conversation: Conversation, parts: ButtonParts) {
  // Handlers that read by `documentId` stay with the conversation's document, while
  // 'design.extend' looks at the active one.
  const { store, documentId } = conversation
  const { stage, scenarios, sendPrepared } = parts
  /** Without another try: that asks the model again, which had no part in this. */
  const fail = (error: string) => store.setState({ error, lastRequest: '' })
  // Called without an argument it keeps the present status and only clears the error. Callers pass
  // a function as status, so its text is translated when it is read; an error is stored as
  // finished text.
  const succeed = (status = store.getState().status) => store.setState({ status, error: '' })

  // The `Record` makes the compiler demand a handler for every `ButtonAction`.
  const actions: Record<ButtonAction, (button: SemanticButton) => void | Promise<void>> = {
    'design.yaml'() {
      stage.setState({ isOpen: true })
      openInText(currentOperation())
    },
    'design.extend'({ label }) {
      if (hasModel()) sendPrepared(extendDesign, label)
      else {
        // The list of endpoints takes the place of the conversation, and begins with a new one.
        const newOperation = () => document.querySelector<HTMLElement>('.kr-explorer-new')
        // The button is passed as a lookup rather than an element, since it may not be on the page
        // until the explorer is shown.
        changeAndFocus(() => useViewModeStore.setState({ showsExplorer: true }), newOperation)
        // No document, no `paths` and empty `paths` all count as zero, and only then is the button
        // also clicked for the user.
        const isFirst = Object.keys(getActiveSpec().document?.paths ?? {}).length === 0
        if (isFirst) newOperation()?.click()
      }
    },
    'docs.open': () => goTo('/docs'),
    'datamodel.open': () => goTo('/models'),
    async 'docs.generate'({ label }) {
      // A document that cannot be read becomes undefined. The list of exceptions is then empty and
      // the request still goes out, without the extra sentence.
      const document = await readDocument(documentId).catch(() => undefined)
      const others =
        buildApiInventory(document)?.endpoints.filter(({ protocol }) => protocol !== 'http') ?? []
      sendPrepared(writeDocs + (others.length > 0 ? exceptFor(others.map(({ id }) => id)) : ''), label)
    },
    'terminal.open': () => useBottomPanelStore.getState().openTab('terminal'),
    async 'terminal.run'({ command }) {
      try {
        await runCommand(command)
        succeed()
      } catch (error) {
        fail(errorText(error))
      }
    },
    async 'docs.download'({ format }) {
      try {
        // Any format but 'html', a missing one included, yields Markdown.
        await downloadDocs(
          { id: documentId, value: documentText(conversation) },
          format === 'html' ? 'html' : 'markdown',
        )
        succeed(() => i18n.t('aiChat.host.docExported'))
      } catch {
        fail(i18n.t('aiChat.host.docExportFailed'))
      }
    },
    'report.download'({ language }) {
      try {
        // There are two ways to fail: a falsy result means that there is no report, a throw that
        // the export went wrong. Each has its own message.
        if (!scenarios.exportReport(language)) fail(i18n.t('aiChat.host.noReportToExport'))
        // For any other language there is a dialog.
        else if (isReportLanguage(language)) succeed(() => i18n.t('aiChat.host.reportExported'))
      } catch {
        fail(i18n.t('scenario.exportFailed'))
      }
    },
    'ci.guide': ({ provider }) => scenarios.openCiGuide(provider),
    'mock.start': () => goTo('/mock', { state: { autoStart: true } }),
    // Only the first ref counts. A ref that does not parse, an unreadable document and an
    // operation that is not in it all fall through to the general test page.
    async 'debug.open'({ refs = [] }) {
      const place = parseOperationRef(refs[0] ?? '')
      const document = place && (await readDocument(documentId).catch(() => undefined))
      const node = document && findOperationNode(document, place)
      if (node) tabActions(documentId).openNode(node, 'test')
      else goTo('/test')
    },
    'test.single'({ refs: [ref] = [] }) {
      // Prefers the newest plan if it covers the operation. With the steps `GET /pets` and `GET
      // /cats`, the ref `get /cats` runs that whole plan, while `POST /say` gets a plan of its
      // own. Without a ref the newest plan runs, and without a plan either, the test page opens.
      const planCardId = scenarios.latestPlanCardId()
      const plan = planCardId && scenarios.planOf(planCardId)
      // Case and outer spaces are ignored over the whole ref, path included.
      const isWanted = (step: string) => step.trim().toLowerCase() === ref?.trim().toLowerCase()
      if (plan && (!ref || plan.steps.map(stepRef).some(isWanted))) return scenarios.run(planCardId)
      if (ref) scenarios.planSingle(ref)
      else goTo('/test')
    },
    'scenario.plan': ({ goal }) => scenarios.planScenario(goal),
    'scenario.run'({ goal, refs = [] }) {
      // Stands in only when there are refs but no goal: `GET /cats` and `GET /pets` give "GET
      // /cats -> GET /pets", in the order of the button.
      const flow = `Plan and prepare this flow end to end: ${refs.join(' -> ')}.`
      if (refs.length > 0) scenarios.planScenario(goal ?? flow, refs)
      else scenarios.planScenario(goal)
    },
  }
  // The optional call lets an action without a handler pass silently, should one get past the
  // types at run time.
  return (button: SemanticButton) => void actions[button.action]?.(button)
}
