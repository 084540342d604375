/*
 * Gives tests a real folder that git can work in, and a client that speaks to a host as the page
 * of a window does. `projectOf` writes the files to disk and hands back the means to change and
 * commit them later in the test. `reviewer` starts a host with the review service and joins its
 * calls to those of one window. Both leave their tidying up to the running test, so they have to
 * be called from inside one.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { qualityApi, runnerApi } from '../../../bridge/services/quality'
import type { Question } from '../../../bridge/services/shell'
import { hostForTests, windowOf } from '../../test/host-for-tests'
import { serveReview } from '../serve-review'

/** A folder with these files, and git at hand. */
export function projectOf(files: Record<string, string | Buffer>) {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'project-')))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const git = (...args: string[]): string => {
    // Given with each call, so that a commit also works on a machine where git knows no user.
    const who = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com']
    return execFileSync('git', ['-C', root, ...who, ...args], { encoding: 'utf8', stdio: 'pipe' })
  }
  const write = (path: string, content: string | Buffer) => {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), content)
  }
  for (const [path, content] of Object.entries(files)) write(path, content)
  return {
    root,
    git,
    write,
    // A repeated `init` keeps the repository, so this may be called again after more writes. With
    // nothing changed git fails, and so does this.
    commit() {
      git('init', '--quiet')
      git('add', '--all')
      git('commit', '--quiet', '--message', 'State')
    },
  }
}

/** The page of a window on a host; with the folder of an earlier host it is the same application, started again. */
export function reviewer(program: string, folder?: string) {
  const { host, shell, ...home } = hostForTests(folder)
  serveReview(host, { program })
  const questions: Question[] = []
  const answers: (string[] | null)[] = []
  // Stands in for the dialog: answers are used up in order, a queued null is handed on as null,
  // and an empty queue gives an empty list.
  host.ask = async (_, question) => {
    questions.push(question)
    return answers.length > 0 ? answers.shift()! : []
  }
  const window = windowOf(host)
  const line = { request: window.ask, notify: () => {}, listen: () => () => {} } as Parameters<
    typeof qualityApi
  >[0]
  onTestFinished(() => host.shutdown())
  return {
    ...qualityApi(line),
    ...runnerApi(line),
    ...window,
    folder: home.folder,
    shell,
    questions,
    answers,
  }
}
