import type { JsonObject } from '../../../base/record'
import { useDocumentStore } from '../../../documents/use-document-store'
import { createToolHarness } from '../tool-harness'

/** Puts a document before the user. */
export const openDocument = (value: string, path: string | null = null) =>
  useDocumentStore.setState({
    documents: [{ id: 'shop', value, name: 'shop', path, hash: null, dirty: false, closed: false }],
    activeId: 'shop',
  })

/** Calls a tool for the model, and says yes for the user. */
export async function callTool(tool: string, args: JsonObject = {}) {
  const harness = createToolHarness('shop')
  const answer = await harness.execute({ tool, args })
  const cards = harness.takeCards()
  const question = cards.find((card) => card.type === 'tool-confirm')
  if (!question) {
    // As the model reads it.
    const output = answer.ok ? JSON.parse(JSON.stringify(answer.output)) : undefined
    const [status, error] = answer.ok ? [] : ['error', answer.error]
    return { output, status, error, cards }
  }
  const outcome = await harness.resolveConfirmation(question.confirmId, true)
  const error = 'error' in outcome ? outcome.error : undefined
  return { asked: question.detail, status: outcome.status, error }
}
