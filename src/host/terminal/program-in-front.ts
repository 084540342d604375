import { execFile } from 'node:child_process'
import { basename } from 'node:path'
import { promisify } from 'node:util'

/** A shell whose options name no script, or what usually leads to one. */
const takesCommands =
  /^-?(\S*\/)?((ba|da|k|z|fi|tc|c|pw|nu)?sh|nu)( -(?!c\b).*)?$|^(ssh|mosh|tmux|screen|su)\b/

/** The program that gets what is typed into a shell's terminal, unless it takes commands as well. */
export async function programInFront(shell: number): Promise<string | undefined> {
  if (process.platform === 'win32') return
  const columns = 'pid=,pgid=,tpgid=,args='
  const { stdout } = await promisify(execFile)('ps', ['-A', '-o', columns], { maxBuffer: 2 ** 26 }).catch(
    // A system without this tool doesn't tell.
    () => ({ stdout: '' }),
  )
  const running = [...stdout.matchAll(/^ *(\d+) +(\d+) +(-?\d+) +(.*)$/gm)].map(
    ([, pid, group, inFront, command]) => ({ pid: Number(pid), group, inFront, command: command! }),
  )
  const own = running.find(({ pid }) => pid === shell)
  if (!own || own.group === own.inFront) return
  // The first of a pipe may have ended already.
  const command = running.find(({ group }) => group === own.inFront)?.command
  return command && !takesCommands.test(command) ? basename(command.split(' ')[0]!) : undefined
}
