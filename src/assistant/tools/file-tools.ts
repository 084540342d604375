/*
 * Shows files in the file manager of the system or opens them with its default application. For
 * both tools the path comes from the arguments or else from the active document, and it is worked
 * out anew in check and in run. A given path goes through the desktop bridge on window, while the
 * folder of the document is shown by revealDocument, which needs just the document's id. Failures
 * are thrown as errors inside attempt.
 */
import type { JsonObject } from '../../base/record'
import { documentPath, revealDocument } from '../../documents/document-location'
import { i18n } from '../../locales/i18n'
import { isDesktop } from '../../platform/is-desktop'
import {
  type AssistantTool,
  attempt,
  parametersOf,
  type ToolContext,
  toolText,
  trimmedArgument,
} from './assistant-tool'

/**
 * Tested against the end of the path in either case: "API.YAML" passes and "spec.yaml.exe" does
 * not. Opening a file can start a program, so it has this limit; showing it in its folder does
 * not.
 */
const documentFile = /\.(?:yaml|yml|json|md|markdown|txt|http|graphql|gql|proto|csv|sql|log)$/i

const parameters = parametersOf({
  path: { type: 'string', description: 'Absolute path of a file; the active document when omitted.' },
})

/** What the user is asked about: the same name may stand in other folders, and a document may get another file. */
const shownPath = ({ path }: JsonObject, { documentId }: ToolContext): string =>
  trimmedArgument(path) ?? documentPath(documentId) ?? 'the active document'

/** Nothing for the folder of the document. */
function revealablePath(args: JsonObject, { documentId }: ToolContext): string | undefined {
  // A given path is returned before the test for the desktop, and without the bridge it fails
  // later, in invoke. Undefined is a valid result and no failure: it stands for the folder of a
  // document that has been saved.
  const path = trimmedArgument(args.path)
  if (path) return path
  if (!isDesktop()) throw new Error(i18n.t('aiChat.host.desktopOnlyAction'))
  if (documentPath(documentId)) return undefined
  throw new Error('Save this specification to a file first, then I can open its folder.')
}

function openablePath(args: JsonObject, { documentId }: ToolContext): string {
  // The path of the active document has to pass the same test of its ending as one from the model.
  const path = trimmedArgument(args.path) ?? documentPath(documentId)
  if (!path) throw new Error('No file path was provided and no document is active.')
  if (documentFile.test(path)) return path
  throw new Error('Only document files (.yaml, .json, .md, .txt, ...) can be opened.')
}

async function invoke(tool: string, path: string) {
  // Outside the desktop application the bridge may be missing. The answer is then undefined and
  // ends in the same error as a refusal without a message.
  const answer = await window.aiToolApi?.invoke(tool, { path })
  if (!answer?.success) throw new Error(answer?.error || i18n.t('aiChat.host.desktopOnlyAction'))
  return answer.result
}

/** Files in the programs of the system. The host checks once more what may be opened. */
export const fileTools: AssistantTool[] = [
  {
    id: 'shell.revealFile',
    risk: 'write',
    argsHint: '{ path?: string }',
    parameters,
    description:
      'Shows the folder of the active document (the project directory) in the file manager of the system, or a given file by its absolute path. Use it when the user wants to open the project folder in the file manager. It is not the integrated terminal: that is terminal.open, with {"cwd":"document"} for the project folder.',
    check: revealablePath,
    // Takes the arguments and the context together and passes both on, as the path may come from
    // either.
    describe: (...call) => ({ title: toolText('host.revealTitle'), detail: shownPath(...call) }),
    run: (args, context) =>
      attempt(toolText('host.reveal'), async () => {
        const path = revealablePath(args, context)
        if (path) {
          await invoke('shell.revealFile', path)
          return { revealed: path }
        }
        // The answer to the model speaks of the document folder in general, since no path was
        // worked out here.
        const answer = await revealDocument(context.documentId)
        if (!answer.ok) throw new Error(answer.error || 'Could not open the document folder.')
        return { revealed: 'document folder' }
      }),
  },
  {
    id: 'shell.openPath',
    risk: 'write',
    argsHint: '{ path?: string }',
    parameters,
    description:
      'Opens the active document, or a given document file such as .yaml, .json or .md, with the default application of the system. It opens a document and not the integrated terminal: that is terminal.open.',
    check: openablePath,
    describe: (...call) => ({ title: toolText('host.openFileTitle'), detail: shownPath(...call) }),
    run: (args, context) =>
      attempt(toolText('host.openFile'), async () => {
        // Worked out again because the document may have been given another file since the check.
        const path = openablePath(args, context)
        await invoke('shell.openPath', path)
        return { openedPath: path }
      }),
  },
]
