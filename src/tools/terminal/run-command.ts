/**
 * Has the shell run a command. What is half typed goes first: it must not become the beginning of another command.
 * Shells go to the line's end and clear it by these keys, those of Windows by Escape.
 */
export function runCommand(command: string): Promise<unknown> {
  const clear = window.desktopApi?.platform === 'win32' ? '\x1b' : '\x05\x15'
  return window.terminalApi!.write(`${clear}${command}${command.endsWith('\n') ? '' : '\r'}`)
}
