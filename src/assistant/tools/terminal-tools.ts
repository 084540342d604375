/*
 * Gives a model two tools for the integrated terminal: one shows it, the other types a command
 * into it. Opening needs no consent, while a command has to pass commandOf before the user is
 * asked and again when it runs. Failures are thrown as errors inside attempt, which wraps the work
 * of both tools. Outside the desktop the panel can still be shown, but no command runs and no
 * folder is opened.
 */
import { documentPath, openInTerminal } from '../../documents/document-location'
import { i18n } from '../../locales/i18n'
import { isDesktop } from '../../platform/is-desktop'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { type AssistantTool, attempt, parametersOf, toolText, trimmedArgument } from './assistant-tool'

/** They could make a command look like another one, or press keys. */
const unseen = /(?![\n\t])[\p{Cc}\p{Cf}]/u

/**
 * Gives back the trimmed command or throws, so callers never go on with an empty one. It serves
 * both as the check before the card and as the first step of running.
 */
function commandOf(given: unknown): string {
  const command = trimmedArgument(given)
  if (!command) throw new Error('A non-empty shell command is required.')
  // Line breaks and tabs pass, since the pattern leaves them out. A carriage return, an escape
  // character or a zero-width space is refused.
  if (unseen.test(command)) throw new Error('The command holds characters that nobody can see.')
  return command
}

/** Has the terminal run a command that a model has written and the user has read. */
export async function runCommand(given: unknown): Promise<string> {
  // The command is checked first, so a bad one throws before the panel is touched.
  const command = commandOf(given)
  const { openTab, requestTerminalCommand } = useBottomPanelStore.getState()
  // The tab is opened even though nothing can run there, and the error then tells why.
  if (!isDesktop()) {
    openTab('terminal')
    throw new Error(i18n.t('aiChat.host.desktopOnlyAction'))
  }
  // The answer is the text of a problem, or nothing when the command was accepted.
  const problem = await requestTerminalCommand(command)
  if (problem) throw new Error(problem)
  return command
}

/** The terminal of the bottom panel. */
export const terminalTools: AssistantTool[] = [
  {
    id: 'terminal.open',
    risk: 'read',
    argsHint: '{ cwd?: "document" }',
    parameters: parametersOf({
      cwd: {
        type: 'string',
        enum: ['document'],
        description: 'Opens it in the folder of the active document.',
      },
    }),
    description:
      'Shows the integrated terminal in the bottom panel. Use it, and no shell.* tool, when the user wants to open, show or focus the terminal, console or command line. Pass {"cwd":"document"} when they want it in the folder of the project or document: the host finds that folder and goes there, so never build or guess a cd path, and never write placeholder commands. It is the terminal within the application, never the file manager of the system or a browser.',
    run: ({ cwd }, { documentId }) =>
      attempt(toolText('host.openTerminal'), async () => {
        // Whatever is not exactly "document" counts as a plain request to show the terminal, which
        // works outside the desktop too.
        if (cwd !== 'document') {
          useBottomPanelStore.getState().openTab('terminal')
          return { opened: true, desktop: isDesktop() }
        }
        if (!isDesktop()) throw new Error(i18n.t('aiChat.host.desktopOnlyAction'))
        // A document without a path has no folder to open, so the user is told to save it first.
        if (!documentPath(documentId)) {
          throw new Error(
            'Save this specification to a file first, then I can open the terminal in its folder.',
          )
        }
        const answer = await openInTerminal(documentId)
        if (!answer.ok) {
          throw new Error(answer.error || 'Could not open the terminal in the document folder.')
        }
        return { opened: true, cwd: answer.dir, desktop: true }
      }),
  },
  {
    id: 'terminal.run',
    risk: 'write',
    argsHint: '{ command: string }',
    parameters: parametersOf(
      { command: { type: 'string', description: 'The exact command to type and run.' } },
      'command',
    ),
    description:
      'Types one explicit shell command into the integrated terminal and runs it; desktop only. Only when the user clearly asks to run a command, and never one that the user did not ask for. Give the literal command without placeholders. To show the terminal, or to open it in the folder of the document, call terminal.open in place of a cd. No shell.* tool runs commands.',
    check: ({ command }) => commandOf(command),
    // The card shows the command trimmed in the same way as commandOf does it, so what the user
    // reads is what is run. The dash stands in only where there is no text, which check has
    // refused by then.
    describe: ({ command }) => ({
      title: toolText('host.runTerminalTitle'),
      detail: trimmedArgument(command) ?? '—',
    }),
    run: ({ command }) =>
      attempt(toolText('host.runTerminalTitle'), async () => ({ command: await runCommand(command) })),
  },
]
