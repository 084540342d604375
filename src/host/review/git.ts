import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { devNull, homedir } from 'node:os'

/**
 * A project's own settings can name programs that git starts: monitors, hooks, filters, viewers of differences, ways to
 * other machines. None of the commands here compares files with git's own means, which is what filters and viewers are
 * for; the rest is switched off.
 */
const safely = [
  ...['--no-pager', '--no-optional-locks', '--no-replace-objects', '--literal-pathspecs'],
  ...[
    'core.fsmonitor=false',
    `core.hooksPath=${devNull}`,
    'submodule.recurse=false',
    // A folder that only looks like a repository is none.
    'safe.bareRepository=explicit',
  ].flatMap((setting) => ['-c', setting]),
]

function environment(): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !/^(?:GIT_|SSH_ASKPASS$)/i.test(name))
  return {
    ...Object.fromEntries(own),
    // Of a repository that was fetched in part, the rest stays where it is.
    GIT_ALLOW_PROTOCOL: 'none',
    GIT_NO_LAZY_FETCH: '1',
    GIT_TERMINAL_PROMPT: '0',
    LC_ALL: 'C',
  }
}

interface GitOptions {
  input?: string
  signal?: AbortSignal
}

/** A repository's settings may lead to a pipe that nobody writes into. */
const patienceMs = 30_000

export const noAnswer = 'Git does not answer. One of its settings or lists in this folder can not be read.'

export class GitError extends Error {
  override name = 'GitError'
}

/** What git prints. Give it only commands that read, and none that look into files of the working tree. */
export async function git(
  folder: string,
  args: readonly string[],
  { input, signal }: GitOptions = {},
): Promise<Buffer> {
  // Started elsewhere: Windows looks for programs in the current folder first.
  const child = spawn('git', ['-C', folder, ...safely, ...args], {
    cwd: homedir(),
    env: environment(),
    windowsHide: true,
    signal,
    killSignal: 'SIGKILL',
  })
  const [output, problems]: [Buffer[], Buffer[]] = [[], []]
  let isSilent = false
  const patience = setTimeout(() => {
    isSilent = true
    child.kill('SIGKILL')
  }, patienceMs)
  child.stdout.on('data', (data: Buffer) => {
    output.push(data)
    patience.refresh()
  })
  child.stderr.on('data', (data: Buffer) => problems.push(data))
  // It may end before it has read everything.
  child.stdin.on('error', () => {})
  child.stdin.end(input)
  const [code] = await once(child, 'close')
    .catch((error: NodeJS.ErrnoException) => {
      throw error.code === 'ENOENT' ? new GitError('Git is not installed.') : error
    })
    .finally(() => clearTimeout(patience))
  if (isSilent) throw new GitError(noAnswer)
  if (code !== 0)
    throw new GitError(Buffer.concat(problems).toString().trim() || `Git ended with code ${code}.`)
  return Buffer.concat(output)
}

/** The entries of an output that ends each with a zero. */
export const entriesOf = (output: Buffer): string[] => output.toString().split('\0').slice(0, -1)
