import { newId } from '../../base/id'
import type { JsonObject } from '../../base/record'
import { granted } from '../../bridge/answers'
import type { Conversation } from '../../chat/conversation/conversation'
import { isRunning } from '../../chat/conversation/conversation-state'
import type { PatchCard } from '../../chat/model/cards'
import { planImport } from '../../chat/model/import/plan-import'
import { importFormatOf } from '../../documents/import/import-format'
import { i18n } from '../../locales/i18n'
import { pointerTo } from '../../openapi/json-pointer'
import { readSpecTree } from '../../openapi/parse-spec'
import { documentState } from '../document-text'
import { failureMessage } from '../failure-message'

type Source = 'curl' | 'postman'

/** In the middle of a line, too: "cd shop && curl …". */
const laterCommand = /(?:&&|\|)\s*curl\s/i

/** With an option or an address. "curl fails, why?" and what curl itself says of a failure are no commands. */
const wholeCommand = /\bcurl(?:\.exe)?\s+(?:[-"'$^\\]|localhost\b|\S*[./:]\S)/i

function sourceOf(text: string): Source | undefined {
  const format = importFormatOf('', text)
  if (format === 'postman') return format
  const isCurl = format === 'curl' || (format === 'unknown' && laterCommand.test(text))
  return isCurl && wholeCommand.test(text) ? 'curl' : undefined
}

/** Makes a proposal of requests that somebody has pasted; nothing for any other text. */
export function importOf(conversation: Conversation, text: string): (() => void) | undefined {
  const kind = sourceOf(text)
  return (
    kind && (() => void conversation.run('errand', (signal) => convert(conversation, kind, text, signal)))
  )
}

async function convert(conversation: Conversation, kind: Source, text: string, signal: AbortSignal) {
  const { store, append } = conversation
  const say = (key: string) => {
    if (!isRunning(store.getState(), 'request'))
      store.setState({ status: i18n.t(`aiChat.status.${key}`, { kind }) })
  }
  say('importingFrom')
  try {
    const { document, warnings } = await convertByHost(kind, text.trim())
    if (signal.aborted) return
    const { text: base, version, fingerprint } = documentState(conversation)
    const plan = planImport(readSpecTree(base), document, kind)
    if (plan.ops.length === 0) {
      append(i18n.t('aiChat.host.importNothingNew'))
      return say('nothingToImport')
    }
    const cardId = newId()
    const { ops, summary, addedOperations, addedSchemas } = plan
    const baseRevisionId = conversation.revision.revisionsRef.current.at(-1)?.revisionId ?? null
    const patch = { ops, base, baseVersion: version, baseFingerprint: fingerprint, baseRevisionId }
    store.setState(({ pendingPatches }) => ({
      pendingPatches: new Map(pendingPatches).set(cardId, { ...patch, imported: true }),
    }))
    const paths = new Set(addedOperations.map(({ path }) => pointerTo(['paths', path])))
    const card: PatchCard = {
      ...{ type: 'patch', cardId, summary, ops, imported: true, status: 'pending' },
      affects: { paths: [...paths], resources: addedSchemas },
      ...{ baseSpecVersion: version, baseSpecFingerprint: fingerprint },
    }
    append(
      [i18n.t('aiChat.host.importConverted', { kind }), notesOf(plan, warnings)].filter(Boolean).join('\n\n'),
      [card],
    )
    say('reviewChanges')
  } catch (error) {
    say('importFailed')
    const { content, actions } = failureMessage(error)
    append(content, [], actions)
  }
}

async function convertByHost(kind: Source, text: string) {
  if (!window.importApi) {
    throw new Error(
      'Importing curl commands or Postman collections runs in the Korrindal desktop app. Open Korrindal on your computer to convert this source into the spec.',
    )
  }
  return granted(await window.importApi.convert(kind, text), 'Conversion failed.')
}

function notesOf({ servers, skipped }: ReturnType<typeof planImport>, warnings: readonly string[]): string {
  const text = (key: string, values: JsonObject) => i18n.t(`aiChat.host.${key}`, values)
  const notes =
    warnings
      .slice(0, 3)
      .map((warning) => warning.replace(/\.$/, ''))
      .join('; ') + (warnings.length > 3 ? ' …' : '')
  return [
    servers.length > 0 && text('importDetectedServers', { urls: servers.join(', ') }),
    skipped > 0 && text('importSkipped', { count: skipped }),
    notes && text('importConversionNotes', { notes }),
  ]
    .filter(Boolean)
    .join(' ')
}
