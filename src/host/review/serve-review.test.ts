/*
 * Drives the review as a page would, against projects on the disk and the real git, and checks the
 * answers, the files and what the data folder keeps. A test builds a project, usually commits and
 * then changes it, and has a page choose it before asking for anything else. Leaving a page and
 * opening another one on the same data folder plays a restart. Questions to the user collect in a
 * list, and a null put among the answers beforehand is a no to the next question; without one the
 * answer is yes.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  appendFileSync,
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { inflateRawSync } from 'node:zlib'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { granted } from '../../bridge/answers'
import type { FirstChanges } from '../../bridge/services/quality'
import { splitLines } from '../../review/model/lines'
import { lostBeginning } from '../../review/model/records'
import { builtReader } from '../../source-code/test/built-reader'
import { Project } from './project'
import { projectOf, reviewer } from './test/reviewed-project'
import { needPackages } from './write-drafts'

/**
 * The path of the built program, filled in before the first test runs. The pages get it from here,
 * and the test of the symbols copies the file itself.
 */
let program = ''
beforeAll(async () => {
  program = await builtReader()
})

const lines = (count: number, name = 'line') =>
  Array.from({ length: count }, (_, index) => `${name} ${index + 1}\n`).join('')

// Git is the measure here in two ways: its own count of lines per file must be the same, and the
// hunks must turn the old text into the new one.
test('the changes since the last commit are those of git', async () => {
  const { root, git, write, commit } = projectOf({
    '.gitignore': 'build/\n',
    '.gitattributes': '*.txt text\n',
    'src/app.ts': lines(40),
    'src/moved.ts': lines(10, 'moved'),
    'src/gone.ts': lines(5),
    'src/ünïcode "name".ts': lines(3),
    'windows.txt': lines(4).replaceAll('\n', '\r\n'),
    'kept.bat': lines(4).replaceAll('\n', '\r\n'),
    'no-end.ts': 'a\nb',
    'logo.png': Buffer.from([0x89, 0x50, 0, 1]),
    'shared/x.ts': 'ours\n',
  })
  commit()
  // One line replaced, one taken out and one added at the end: two lines added and two gone in
  // git's count, in three places far from each other.
  write('src/app.ts', lines(40).replace('line 3\n', 'three\n').replace('line 20\n', '').concat('more\n'))
  renameSync(join(root, 'src/moved.ts'), join(root, 'src/there.ts'))
  write('src/there.ts', lines(10, 'moved').replace('moved 4', 'edited'))
  rmSync(join(root, 'src/gone.ts'))
  write('src/ünïcode "name".ts', 'new\n')
  // The attribute for *.txt makes git store this file with plain line ends while the disk has
  // \r\n. Only the second line may count as changed. The next file has no such rule, so its text
  // is compared with its \r\n.
  write('windows.txt', lines(4).replace('line 2', 'two').replaceAll('\n', '\r\n'))
  write('kept.bat', lines(4).replace('line 2', 'two').replaceAll('\n', '\r\n'))
  // Only the line end of the last line is new. Git counts that as one line gone and one added, so
  // a comparison that drops line ends would miss it.
  write('no-end.ts', 'a\nb\n')
  write('logo.png', Buffer.from([0x89, 0x50, 0, 2]))
  write('fresh/new.ts', 'new\n')
  write('build/out.js', 'ignored\n')
  // The link is never followed: the list of files leaves it out. As a change it is still there,
  // with the one line that git counts for the place it points to.
  symlinkSync('/etc/passwd', join(root, 'link.ts'))
  // What stands behind it now belongs to others.
  rmSync(join(root, 'shared'), { recursive: true })
  // The folder has become a link, so shared/x.ts counts as deleted and must be shown with 'ours',
  // although reading that path on the disk would now give 'theirs'.
  symlinkSync(projectOf({ 'x.ts': 'theirs\n' }).root, join(root, 'shared'))

  const { choose, reviewWorkspace } = reviewer(program)
  const { snapshot } = granted(await choose(root))
  expect(snapshot!.files.map(({ path }) => path)).not.toContain('link.ts')
  expect(snapshot!.skipped).toEqual(['logo.png'])
  const { reviewWorkspace: workspace } = granted(await reviewWorkspace({ scope: 'git' }))
  expect([workspace.source, workspace.baseline]).toEqual(['git', git('rev-parse', 'HEAD').trim()])
  expect(workspace.omitted).toEqual(['logo.png'])

  // A round begins with the line ends of the disk, so that it shows no other changes.
  const hunksOf = ({ changes }: typeof workspace) =>
    changes.map(({ path, hunks }) => [path, hunks.map(({ id: _, ...place }) => place)])
  // The ids of the hunks are left out of the comparison, so just their places and counts have to
  // agree between the two scopes.
  const { reviewWorkspace: round } = granted(await reviewWorkspace({ scope: 'round' }))
  expect(hunksOf(round)).toEqual(hunksOf(workspace))

  // Makes git diff count files that it doesn't know yet; without it the new files and the new name
  // of the moved one would be missing. It changes the index, so it comes after both looks at the
  // workspace.
  git('add', '--intent-to-add', '.')
  const counted = git('diff', 'HEAD', '--numstat', '--find-renames', '-z')
  // With -z a plain entry is added, gone and path, parted by tabs and closed by a zero byte. For a
  // renamed file the path is empty there, and the old and the new name follow, each with its own
  // zero byte. Binary files have a dash for a count and are dropped, as the workspace lists them
  // as omitted.
  const entries = counted.matchAll(/(\S+)\t(\S+)\t(?:\0(.*?)\0)?(.*?)\0/gs)
  const expected = Array.from(entries, ([, added, gone, from, path]) => [added, gone, path, from]).filter(
    ([added]) => added !== '-',
  )
  // The sums are the same as git's only because hunks hold no unchanged lines around them. Sorting
  // by path on git's side also pins the order in which the changes come.
  expect(
    workspace.changes.map(({ path, from, hunks }) => [
      String(hunks.reduce((sum, { newCount }) => sum + newCount, 0)),
      String(hunks.reduce((sum, { oldCount }) => sum + oldCount, 0)),
      ...[path, from],
    ]),
  ).toEqual(expected.sort(([, , a], [, , b]) => (a! < b! ? -1 : 1)))
  for (const { path, from = path, status, before, after, hunks } of workspace.changes) {
    if (status !== 'added') expect(before).toBe(git('show', `HEAD:${from}`))
    // What the hunks say makes the one text out of the other.
    const [old, now] = [splitLines(before), splitLines(after)]
    // From the last hunk to the first, because each splice moves the lines after it, and the
    // starts of the earlier hunks must still fit.
    for (const { oldStart, oldCount, newStart, newCount } of hunks.toReversed()) {
      const at = oldCount ? oldStart - 1 : oldStart
      old.splice(at, oldCount, ...now.slice(newStart - 1, newStart - 1 + newCount))
    }
    expect(old).toEqual(now)
  }
})

// Each path in git's status must turn up exactly once, as a change or as an omission with its
// reason. The files below give one case each, and same.txt, touched.txt and the untouched
// submodule must not turn up at all.
test.each(['git', 'round'] as const)(
  'whatever git lists has its line, compared with the %s',
  async (scope) => {
    const { root, git, write, commit } = projectOf({
      'was-binary': Buffer.from([0, 1, 2]),
      'was-long.txt': 'x'.repeat(4_100_000),
      'now-binary.txt': 'text\n',
      'run.sh': 'echo\n',
      'turned.txt': 'text\n',
      'same.txt': 'same\n',
      'gone.bin': Buffer.from([0]),
      '.env': 'KEY=1\n',
      'staged.txt': 'a\n',
      'unknown.txt': 'a\n',
      'ends.txt': 'a\nb\n',
      'touched.txt': 'a\nb\n',
      '.gitattributes': '*.txt text=auto\n',
    })
    symlinkSync('same.txt', join(root, 'link'))
    // Three submodules come from this one: one gets a new commit, one an edited file, and one
    // stays as it is.
    const inner = projectOf({ 'a.txt': 'a\n' })
    inner.commit()
    // A submodule can be added only inside a repository, so this can't wait for the commit further
    // down.
    git('init', '--quiet')
    // Git refuses to clone a submodule from a local path unless the file protocol is allowed, so
    // it is allowed for this one command.
    for (const name of ['module', 'edited', 'untouched'])
      git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', inner.root, name)
    commit()
    write('edited/a.txt', 'b\n')
    git('-C', join(root, 'module'), 'commit', '--quiet', '--allow-empty', '--message', 'Next')
    // The link stays a link and only points elsewhere: one hunk and no change of mode. turned.txt
    // below goes from a file to a link, which shows both.
    rmSync(join(root, 'link'))
    symlinkSync('run.sh', join(root, 'link'))
    symlinkSync('nowhere', join(root, 'new-link'))
    // Only the mode changes here, so the file is listed as modified with no hunks.
    chmodSync(join(root, 'run.sh'), 0o755)
    rmSync(join(root, 'turned.txt'))
    symlinkSync('same.txt', join(root, 'turned.txt'))
    rmSync(join(root, 'gone.bin'))
    write('was-binary', 'now a text\n')
    write('was-long.txt', 'short\n')
    write('now-binary.txt', Buffer.from([0]))
    write('.env', 'KEY=2\n')
    // With a repository of its own inside, this folder is a single entry for git, which doesn't
    // list the files in it. It is expected as an omission with the reason 'folder'.
    write('fresh/own/a.txt', 'a\n')
    git('-C', join(root, 'fresh/own'), 'init', '--quiet')
    write('node_modules/x/index.js', 'x\n')
    write('package/node_modules/x/index.js', 'x\n')
    write('ignored/node_modules/x/index.js', 'x\n')
    // What git ignores has no line in its status, so this node_modules may not be listed, unlike
    // the two before it.
    write('.git/info/exclude', 'ignored\n')
    write('staged.txt', 'b\n')
    write('new-and-gone.txt', 'a\n')
    // Three ways in which index and disk part: staged.txt is staged and then put back,
    // new-and-gone.txt is staged and then deleted, and unknown.txt leaves the index but stays on
    // the disk. For all three the disk is as in the last commit, so only the index tells of them,
    // and the reason is 'staged'.
    git('add', 'staged.txt', 'new-and-gone.txt')
    git('rm', '--quiet', '--cached', 'unknown.txt')
    write('staged.txt', 'a\n')
    rmSync(join(root, 'new-and-gone.txt'))
    // Git's status lists this file because its size has changed, although text=auto makes its
    // content the same as before. touched.txt is written with the very same bytes and is not
    // listed.
    write('ends.txt', 'a\r\nb\r\n')
    write('touched.txt', 'a\nb\n')

    const { choose, reviewWorkspace } = reviewer(program)
    granted(await choose(root))
    const { reviewWorkspace: shown } = granted(await reviewWorkspace({ scope }))
    // Without --no-renames a renamed file would bring a second field that has no status letters,
    // and cutting off the first three characters would damage its name.
    const listed = git('status', '--porcelain', '--untracked-files=all', '--no-renames', '-z')
      .split('\0')
      .filter(Boolean)
    // Each entry begins with two status letters and a space. Whatever lies in a node_modules is
    // cut down to that folder: package/node_modules/x/index.js becomes package/node_modules/,
    // which is how the workspace names it.
    const paths = listed.map((entry) => entry.slice(3).replace(/(?<=\bnode_modules\/).+/, ''))
    const shownPaths = [...shown.changes.map(({ path }) => path), ...shown.omitted].sort()
    // The set is needed because git lists unknown.txt twice, as deleted from the index and as an
    // untracked file.
    expect(shownPaths).toEqual([...new Set(paths)].sort())
    expect(Object.values(shown.omissions!).map(({ status, reason }) => `${status} ${reason}`)).toEqual([
      'modified secret',
      'added folder',
      'deleted noText',
      'added folder',
      'modified noText',
      'added folder',
      'modified lineEnds',
      'added staged',
      'modified staged',
      'deleted staged',
    ])
    // Where there are no modes the third field says whether the earlier text is held back. That is
    // so for the file that was binary and for the one of 4,100,000 characters; both still have a
    // hunk for their new text.
    const facts = shown.changes.map(({ path, status, modes, isEarlierHidden, hunks }) =>
      [path, status, modes ?? (isEarlierHidden ? 'hidden' : ''), hunks.length].join(),
    )
    expect(facts).toEqual([
      'edited,modified,,1',
      'link,modified,,1',
      'module,modified,,1',
      'new-link,added,120000,1',
      'run.sh,modified,100644 → 100755,0',
      'turned.txt,modified,100644 → 120000,1',
      'was-binary,modified,hidden,1',
      'was-long.txt,modified,hidden,1',
    ])
    // Brings back two of the omitted files, and just these two may vanish from the list.
    git('checkout', '--quiet', 'gone.bin', 'now-binary.txt')
    const { omitted } = granted(await reviewWorkspace({ scope })).reviewWorkspace
    expect(omitted).toEqual(shown.omitted.filter((path) => !['gone.bin', 'now-binary.txt'].includes(path)))
    // With the next round nothing is new any more.
    const next = granted(await reviewWorkspace({ scope: 'round', reset: true })).reviewWorkspace
    expect([next.changes, next.omitted]).toEqual([[], []])
  },
)

// There is no commit to compare with, so both scopes have to do with an empty beginning instead of
// failing.
test('before the first commit everything is new', async () => {
  const { root, git } = projectOf({ 'a.ts': 'a\n' })
  git('init', '--quiet')
  const { choose, reviewWorkspace } = reviewer(program)
  granted(await choose(root))
  for (const scope of ['round', 'git'] as const) {
    const { changes } = granted(await reviewWorkspace({ scope })).reviewWorkspace
    expect(changes.map(({ path, status }) => [path, status])).toEqual([['a.ts', 'added']])
  }
})

test.skipIf(process.platform === 'win32')(
  'a project that git can not read keeps no other waiting',
  async () => {
    const [stuck, other] = [projectOf({ 'a.ts': 'a\n' }), projectOf({ 'b.ts': 'b\n' })]
    stuck.commit()
    // Reading a pipe waits until somebody writes into it, and nobody does. As git's configuration
    // includes it, git hangs in this project whatever it is asked.
    execFileSync('mkfifo', [join(stuck.root, 'pipe')])
    stuck.git('config', 'include.path', join(stuck.root, 'pipe'))
    const { choose } = reviewer(program)
    const waiting = choose(stuck.root)
    // Gives the first request time to get stuck, so that the second one really comes while it
    // hangs.
    await pause(300)
    expect(granted(await choose(other.root)).snapshot!.files).toHaveLength(1)
    // The stuck request has to end by itself, as a failure; nothing here releases the pipe.
    expect((await waiting).success).toBe(false)
  },
)

// The project's configuration, attributes and hooks all name a program that leaves a line in a
// trap file. After choosing, scanning, comparing and ending a round that file must not exist.
test('no program is started that a project names for git', async () => {
  const film = 'a film\n'
  const oid = createHash('sha256').update(film).digest('hex')
  const { root, git, write, commit } = projectOf({
    'a.txt': 'a\n',
    'b.txt': 'b\n',
    'film.mp4': `version https://git-lfs.github.com/spec/v1\noid sha256:${oid}\nsize ${film.length}\n`,
  })
  commit()
  // Git has only its address, and a program of its own puts it there.
  write('film.mp4', film)
  // Leaves the index with the blob of the pointer while the disk has the film, which is how a
  // checkout through the filter looks.
  git('update-index', '--cacheinfo', `100644,${git('rev-parse', 'HEAD:film.mp4').trim()},film.mp4`)
  // One that its user has not checked out is not deleted.
  git('update-index', '--skip-worktree', 'b.txt')
  rmSync(join(root, 'b.txt'))
  write('a.txt', 'changed\r\n')
  write('c.txt', 'new\n')
  const trap = join(root, '.git/trap')
  // Passes its input on with cat, so that it can stand in for a filter, and writes down how it was
  // called. Trap and script lie in .git, where they are no changes of the project.
  write('.git/run', `#!/bin/sh\necho "$0 $*" >> '${trap}'\ncat\n`)
  git('config', 'core.fileMode', 'false')
  const run = `sh '${join(root, '.git/run')}'`
  for (const name of ['core.fsmonitor', 'core.pager', 'core.editor', 'core.sshCommand', 'diff.external']) {
    git('config', name, run)
  }
  for (const name of [
    'filter.x.clean',
    'filter.x.smudge',
    'filter.x.process',
    'diff.x.textconv',
    'diff.x.command',
  ]) {
    git('config', name, run)
  }
  git('config', 'filter.x.required', 'true')
  // Without this line the filter and the diff driver would be configured but used for no file.
  write('.gitattributes', '* filter=x diff=x\n')
  for (const hook of ['post-index-change', 'reference-transaction', 'pre-commit', 'post-checkout']) {
    write(`.git/hooks/${hook}`, `#!/bin/sh\necho ${hook} >> '${trap}'\n`)
  }
  const { choose, scan, reviewWorkspace } = reviewer(program)
  granted(await choose(root))
  granted(await scan())
  const { reviewWorkspace: workspace } = granted(await reviewWorkspace({ scope: 'git' }))
  granted(await reviewWorkspace({ scope: 'round', reset: true }))
  expect(workspace.changes.map(({ path }) => path)).toEqual(['.gitattributes', 'a.txt', 'c.txt'])
  expect(workspace.omitted).toEqual([])
  expect(existsSync(trap)).toBe(false)
  // Asked in the usual way, git starts them, and fails with the first.
  expect(() => git('add', '--all')).toThrow()
  // The counterpart to the check above: the trap does spring when git is asked directly. Otherwise
  // a missing file would prove nothing.
  expect(readFileSync(trap, 'utf8')).toContain('run')
})

test('rounds stay through restarts, and the project itself is left alone', async () => {
  const { root, write, commit } = projectOf({ 'a.ts': lines(3), 'b.ts': lines(3) })
  commit()
  write('a.ts', 'first\n')
  // Taken before the first page opens and compared at the very end, so anything that a review
  // leaves in the project's folder would show.
  const before = readdirSync(root)
  const first = reviewer(program)
  granted(await first.choose(root))
  // What was done since the last commit is what the first round begins with.
  const begun = granted(await first.reviewWorkspace({ scope: 'round' })).reviewWorkspace
  expect(begun.changes.map(({ path, after }) => [path, after])).toEqual([['a.ts', 'first\n']])

  let page = first
  let last = lines(3)
  // Each turn ends the round, changes b.ts and restarts. The next page must find the same baseline
  // and one change, from the text of the turn before to the new one.
  for (const text of ['second\n', 'third\n', 'fourth\n']) {
    const ended = granted(await page.reviewWorkspace({ scope: 'round', reset: true })).reviewWorkspace
    // The round that goes on has an empty id; only ended ones can be asked for by theirs.
    expect([ended.changes, ended.roundId]).toEqual([[], ''])
    write('b.ts', text)
    page.leave()
    page = reviewer(program, first.folder)
    granted(await page.choose(root))
    const live = granted(await page.reviewWorkspace({ scope: 'round' })).reviewWorkspace
    expect(live.changes.map(({ path, before, after }) => [path, before, after])).toEqual([
      ['b.ts', last, text],
    ])
    expect(live.baseline).toBe(ended.baseline)
    last = text
  }
  const { rounds, revision } = granted(await page.reviewWorkspace({ scope: 'round' })).reviewWorkspace
  // The first ended round holds a.ts, the second b.ts from its three lines to 'second', the third
  // from 'second' to 'third'. 'fourth' is still in the round that goes on, so there are three and
  // not four.
  expect(rounds.map(({ count }) => count)).toEqual([1, 1, 1])
  const shown = granted(
    await page.reviewWorkspace({ scope: 'round', roundId: rounds[1]!.id }),
  ).reviewWorkspace
  expect(shown.roundId).toBe(rounds[1]!.id)
  expect(shown.changes.map(({ before, after }) => [before, after])).toEqual([[lines(3), 'second\n']])
  // The same texts are the same revision, after a restart, too: what a model has found hangs on it.
  page.leave()
  page = reviewer(program, first.folder)
  granted(await page.choose(root))
  expect(granted(await page.reviewWorkspace({ scope: 'round' })).reviewWorkspace.revision).toBe(revision)
  expect(readdirSync(root)).toEqual(before)
})

// Rounds recognises a folder by device, inode and time of birth, which a rename leaves alone. It
// takes the rounds over only if the old path no longer leads to that folder.
test('a project whose folder was renamed goes on with its round', async () => {
  const { root, write, commit } = projectOf({ 'a.ts': 'a\n' })
  commit()
  const first = reviewer(program)
  granted(await first.choose(root))
  granted(await first.reviewWorkspace({ scope: 'round', reset: true }))
  write('a.ts', 'b\n')
  first.leave()
  const renamed = `${root}-renamed`
  onTestFinished(() => rmSync(renamed, { recursive: true, force: true }))
  renameSync(root, renamed)
  // One that lies in its old place is another.
  const other = projectOf({ 'a.ts': 'c\n' })
  // The stranger comes first, while the rounds of the renamed project still wait to be taken over.
  // Its folder has another sign, so it must begin afresh, without changes and without a former
  // name.
  for (const [path, changes, formerRoot] of [
    [other.root, [], undefined],
    [renamed, [['a\n', 'b\n']], root],
  ] as const) {
    const page = reviewer(program, first.folder)
    granted(await page.choose(path))
    const { reviewWorkspace } = granted(await page.reviewWorkspace({ scope: 'round' }))
    expect(reviewWorkspace.changes.map(({ before, after }) => [before, after])).toEqual(changes)
    expect(reviewWorkspace.formerRoot).toBe(formerRoot)
    page.leave()
  }
})

test('a folder without git has rounds, too, and says why there is nothing else', async () => {
  const { root, write } = projectOf({ 'a.py': 'import b\n', 'b.py': 'x = 1\n' })
  const { choose, reviewWorkspace } = reviewer(program)
  granted(await choose(root))
  // Without a commit the first round begins with the files as they are at this moment, so this
  // look has to come before the edit.
  granted(await reviewWorkspace({ scope: 'round' }))
  write('b.py', 'x = 2\n')
  const { reviewWorkspace: workspace } = granted(await reviewWorkspace({ scope: 'round' }))
  expect(workspace.changes.map(({ path }) => path)).toEqual(['b.py'])
  expect(workspace.graph.dependents['b.py']).toEqual(['a.py'])
  expect((await reviewWorkspace({ scope: 'git' })).error).toMatch(/no Git repository/)
  rmSync(root, { recursive: true })
  expect((await reviewWorkspace({ scope: 'round' })).error).toBe(`There is no folder ${root}.`)
})

// Rounds.begin writes the new baseline first, then rounds.json, and removes the old baseline last.
// This test makes the middle step fail, and the old round must still be whole.
test('the end of a round that can not be written leaves it as it was, and one without changes leaves no trace', async () => {
  const { root, write } = projectOf({ 'a.py': 'a = 1\n' })
  const { choose, reviewWorkspace, folder, leave } = reviewer(program)
  granted(await choose(root))
  const end = () => reviewWorkspace({ scope: 'round', reset: true })
  granted(await reviewWorkspace({ scope: 'round' }))
  // No change means a count of zero: Rounds.end then writes no file for the round and adds nothing
  // to the list.
  expect(granted(await end()).reviewWorkspace.rounds).toEqual([])
  write('a.py', 'a = 2\n')
  const list = join(
    folder,
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).find((path) => path.endsWith('rounds.json'))!,
  )
  renameSync(list, `${list}.aside`)
  // A folder with something in it can't be replaced by a file, so saving the list fails.
  mkdirSync(join(list, 'in-its-way'), { recursive: true })
  expect((await end()).success).toBe(false)
  // Rounds has already moved on in memory when saving fails. Only a new page, which reads the list
  // from the disk, shows what a restart would find.
  leave()
  rmSync(list, { recursive: true })
  renameSync(`${list}.aside`, list)
  const next = reviewer(program, folder)
  granted(await next.choose(root))
  const { changes, rounds } = granted(await next.reviewWorkspace({ scope: 'round' })).reviewWorkspace
  expect([changes.map(({ before, after }) => [before, after]), rounds]).toEqual([
    [['a = 1\n', 'a = 2\n']],
    [],
  ])
})

test('the symbols of a large project are read once, also by who starts again', async () => {
  const names = Array.from({ length: 402 }, (_, index) => `f${index}.ts`)
  const { root, write } = projectOf(
    Object.fromEntries(names.map((name) => [name, 'export const first = 1\n'])),
  )
  // Enough files that the first answer comes without symbols. They are read in the background, and
  // a notice tells the page when it can ask again.
  const { choose, reviewWorkspace, scan, heard, leave, folder } = reviewer(program)
  granted(await choose(root))
  // Nobody waits for them, and whoever had to do without is told.
  const first = granted(await reviewWorkspace({ scope: 'round' })).snapshot
  expect([first.files.length, first.symbolMap.files, first.awaitsSymbols]).toEqual([402, {}, true])
  await vi.waitFor(() => expect(heard('quality:workspace-changed')).toEqual([{ root }]), 60_000)
  const whole = granted(await reviewWorkspace({ scope: 'round' })).snapshot
  expect([Object.keys(whole.symbolMap.files).length, whole.awaitsSymbols]).toEqual([402, false])
  // Compared by identity: the list of files is not built anew when the symbols arrive, and a scan
  // without changes gives the very same snapshot.
  expect(whole.files).toBe(first.files)
  expect(granted(await scan()).snapshot).toBe(whole)
  write('f3.ts', 'export const third = 1\n')
  const { files: edited } = granted(await reviewWorkspace({ scope: 'round' })).snapshot.symbolMap
  expect(edited['f3.ts']?.symbols).toMatchObject([{ name: 'third' }])
  leave()
  // Written while no page is open, so the next one has to notice by itself that what was kept for
  // this file no longer fits.
  write('f1.ts', 'export const second = 1\n')
  // Alone it can't read anything.
  const helpless = join(folder, 'main.js')
  // A copy on its own can't read symbols, so whatever it shows comes from what the earlier page
  // kept. The two files without any are those rewritten since the whole reading.
  copyFileSync(program, helpless)
  const again = reviewer(helpless, folder)
  granted(await again.choose(root))
  const { symbolMap } = granted(await again.scan()).snapshot
  expect(symbolMap.files['f2.ts']?.symbols).toMatchObject([{ name: 'first' }])
  expect(names.filter((name) => !symbolMap.files[name])).toEqual(['f1.ts', 'f3.ts'])
  again.leave()
  // One that may see others trusts none of them.
  appendFileSync(helpless, '\n// newer')
  const newer = reviewer(helpless, folder)
  granted(await newer.choose(root))
  expect(granted(await newer.scan()).snapshot.symbolMap.files).toEqual({})
})

test('nobody looks for names in what a tool has packed', async () => {
  // The first file has 1,188 characters on 99 lines, the second 2,000 on a single one. It is the
  // long line that marks it as packed, not the size alone.
  const { root } = projectOf({ 'a.js': 'const a = 1\n'.repeat(99), 'packed.js': 'const a=1;'.repeat(200) })
  const project = await Project.open(root)
  await project.read()
  expect([...project.files].map(([path, { isPacked }]) => [path, isPacked])).toEqual([
    ['a.js', false],
    ['packed.js', true],
  ])
})

// Git's index tells by size and time whether a file is as it was, which saves reading it. That
// holds only if the file is older than the index: one written at the same time may have changed
// after git looked.
test('a file is read again that may have been written in the moment in which git has looked at it', async () => {
  const { root, write, commit } = projectOf({ 'a.ts': 'one\n' })
  const [file, index] = [join(root, 'a.ts'), join(root, '.git/index')]
  // Set before the commit, so that the index records this old time and is itself much newer. The
  // first look may therefore leave the file unread.
  utimesSync(file, 1000, 1000)
  commit()
  const isUnread = async () => {
    const project = await Project.open(root)
    const head = await project.repository!.head()
    await project.read({ before: () => project.repository!.stateAt(head!.id) })
    return project.files.get('a.ts')!.isUnread ?? false
  }
  expect(await isUnread()).toBe(true)
  write('a.ts', 'two\n')
  // 'two' is as long as 'one', and the file has its recorded time again, so size and time give
  // nothing away. But the index is now no newer than the file, which has to be read.
  for (const path of [file, index]) utimesSync(path, 1000, 1000)
  expect(await isUnread()).toBe(false)
})

test('secrets of a project are neither shown nor kept', async () => {
  const { root, write, commit } = projectOf({
    '.env': 'KEY=first-secret\n',
    'deploy/server.pem': 'x',
    'a.ts': 'a\n',
  })
  commit()
  write('.env', 'KEY=second-secret\n')
  // An example file has a similar name but is no secret, so it must be shown like any other.
  write('.env.example', 'KEY=\n')
  const { choose, reviewWorkspace, folder } = reviewer(program)
  const chosen = granted(await choose(root))
  const reviewed = granted(await reviewWorkspace({ scope: 'round', reset: true }))
  const git = granted(await reviewWorkspace({ scope: 'git' }))
  expect(JSON.stringify([chosen, reviewed, git])).not.toMatch(/(?:first|second)-secret/)
  expect(git.snapshot.skipped).toEqual(['.env', 'deploy/server.pem'])
  // Only the changed secret is an omitted change. The key file is the same as in the commit, so it
  // is skipped among the files but isn't listed here.
  expect(git.reviewWorkspace.omitted).toEqual(['.env'])
  expect(git.reviewWorkspace.changes.map(({ path }) => path)).toEqual(['.env.example'])

  const [name = ''] = readdirSync(join(folder, 'reviews'))
  const packs = readdirSync(join(folder, 'reviews', name)).filter((file) => file.endsWith('.pack'))
  // The texts lie compressed in the pack, so a search in the raw bytes would find nothing even if
  // a secret were there. Each piece is cut out by its place in the index and unpacked first; an
  // entry without a place has no text.
  const stored = packs.map((file) => {
    const index = readFileSync(join(folder, 'reviews', name, file.replace('.pack', '.json')), 'utf8')
    const pack = readFileSync(join(folder, 'reviews', name, file))
    const places = Object.values(JSON.parse(index)) as { at?: number; length: number }[]
    return places.map(({ at, length }) =>
      at === undefined ? '' : inflateRawSync(pack.subarray(at, at + length)),
    )
  })
  // Shows that the unpacking works, without which the next line would hold for an empty result,
  // too.
  expect(stored.join()).toContain('a\n')
  expect(stored.join()).not.toMatch(/secret/)
})

test('a window hears of changes, and of nothing else', async () => {
  const { root, git, write, commit } = projectOf({ '.gitignore': 'out/\n', 'src/a.ts': 'a\n', 'out/x': '' })
  commit()
  const { choose, scan, reviewWorkspace, heard } = reviewer(program)
  granted(await choose(root))
  const changed = () => heard('quality:workspace-changed')
  // Git writes its index anew, somebody builds, and saves without a change.
  write('src/a.ts', 'a\n')
  git('status')
  write('out/y', 'built')
  await pause(900)
  // Counted before the scan, so that the second pause shows whether reading the project sets off a
  // notice itself.
  const quiet = changed().length
  granted(await scan())
  await pause(900)
  expect(changed().length).toBe(quiet)

  const broken = projectOf({ 'a.ts': 'a\n' })
  broken.commit()
  const objects = join(broken.root, '.git/objects')
  // Without its objects git can't read the last commit, so choosing this project fails. The one
  // chosen before must stay open and go on being watched.
  for (const name of readdirSync(objects)) rmSync(join(objects, name), { recursive: true })
  expect((await choose(broken.root)).success, 'this one stays open').toBe(false)
  write('src/deep/new.ts', 'new\n')
  await vi.waitFor(() => expect(changed().slice(quiet)).toContainEqual({ root }), 30_000)
  const { changes } = granted(await scan())
  expect(changes.map(({ path }) => path)).toEqual(['src/deep/new.ts'])
  const known = changed().length
  // The files stay as they are from here on and only git's own data changes, which must be noticed
  // as well.
  git('add', '.')
  git('commit', '--message', 'Next')
  await vi.waitFor(() => expect(changed().length).toBeGreaterThan(known), 30_000)
  const { revisions } = granted(await scan())
  expect(revisions.at(-1)!.changes.map(({ path }) => path)).toEqual(['src/deep/new.ts'])

  // What only git's index knows is listed, too.
  const omitted = async () => granted(await reviewWorkspace({ scope: 'git' })).reviewWorkspace.omitted
  expect(await omitted()).toEqual([])
  const before = changed().length
  git('rm', '--quiet', '--cached', 'src/a.ts')
  await vi.waitFor(() => expect(changed().length).toBeGreaterThan(before), 30_000)
  expect(await omitted()).toEqual(['src/a.ts'])
  git('add', 'src/a.ts')
  expect(await omitted()).toEqual([])
  // Disk and commit both have 'a' in the end and only the index has 'b'. Its entry differs in the
  // hash alone, which has a fixed length, so the size of the index can't reveal it.
  write('src/a.ts', 'b\n')
  git('add', 'src/a.ts')
  write('src/a.ts', 'a\n')
  expect(await omitted(), 'an index that is as long as before').toEqual(['src/a.ts'])
})

test('a page that knows a change hears of its new mode', async () => {
  const { root, write, commit } = projectOf({ 'run.sh': 'echo\n' })
  commit()
  write('run.sh', 'echo 1\n')
  const { choose, reviewWorkspace } = reviewer(program)
  granted(await choose(root))
  const modes = async () =>
    granted(await reviewWorkspace({ scope: 'git' })).reviewWorkspace.changes.map(({ modes }) => modes)
  expect(await modes()).toEqual([undefined])
  // The text is the same as at the first look, so a change that is remembered by its text alone
  // would come back without the mode.
  chmodSync(join(root, 'run.sh'), 0o755)
  expect(await modes()).toEqual(['100644 → 100755'])
})

// One side deletes the file and the other edits it, so the merge stops. The disk then has the text
// of the last commit, and only the index knows of the conflict: no change, but an omission.
test('a merge that waits for its end is shown, whatever a hook has told git of another repository', async () => {
  const { root, git, write, commit } = projectOf({ 'a.txt': 'a\n' })
  commit()
  git('checkout', '--quiet', '-b', 'theirs')
  git('rm', '--quiet', 'a.txt')
  git('commit', '--quiet', '--message', 'Theirs')
  git('checkout', '--quiet', '-')
  write('a.txt', 'ours\n')
  git('commit', '--quiet', '--all', '--message', 'Ours')
  expect(() => git('merge', 'theirs')).toThrow()
  // Git sets this variable for its hooks, and any git started from there inherits it. Passed on,
  // it would lead the reader to another repository than the chosen one.
  vi.stubEnv('GIT_DIR', '/nowhere')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { choose, reviewWorkspace } = reviewer(program)
  granted(await choose(root))
  const { changes, omitted } = granted(await reviewWorkspace({ scope: 'git' })).reviewWorkspace
  expect([changes, omitted]).toEqual([[], ['a.txt']])
})

test('the first changes are there before all else', async () => {
  const { root, write, commit } = projectOf({ 'a.ts': 'a\n', 'b.ts': 'b\n' })
  commit()
  write('a.ts', 'new\n')
  write('b.ts', 'x'.repeat(3_000_000))
  // Two digits each, from 10 to 69, so that sorting by name is also the order of the numbers and
  // new/69.ts comes last.
  for (let count = 10; count < 70; count++) write(`new/${count}.ts`, 'new\n')
  const { choose, reviewWorkspace, heard } = reviewer(program)
  granted(await choose(root))
  // The notice is there as soon as choosing has ended, before anything was asked about the
  // workspace.
  const [{ workspace }] = heard('quality:first-changes') as [FirstChanges]
  expect(workspace.changes.slice(0, 2).map(({ path, hunks }) => [path, hunks.length])).toEqual([
    ['a.ts', 1],
    ['b.ts', 0],
  ])
  // The long file is only named at first. Its status is known without its text, and the reason
  // says that the reading is still to come.
  expect(workspace.omissions!['b.ts']).toEqual({ status: 'modified', reason: 'reading' })
  expect(workspace.changes.at(-1)).toMatchObject({ path: 'new/69.ts', hunks: [] })
  // What was only named comes with the next look.
  const { changes, omissions } = granted(await reviewWorkspace({ scope: 'git' })).reviewWorkspace
  expect(changes.filter(({ hunks }) => hunks.length === 0)).toEqual([])
  // The two edited files and the 60 new ones, now all with hunks and nothing left out.
  expect([changes.length, omissions]).toEqual([62, {}])
})

test('a first look, which reads little, finds what a whole reading finds', async () => {
  const files = {
    'same.ts': 'a\n',
    'staged.ts': 'a\n',
    'quick.ts': 'a\n',
    'touched.ts': 'a\n',
    'gone.ts': 'a\n',
  }
  const { root, git, write, commit } = projectOf({ ...files, 'windows.ts': 'a\r\n' })
  const long = new Date(Date.now() - 60_000)
  // A minute older than the index that the commit writes, so git's record of these files can be
  // relied on without reading them. windows.ts keeps its fresh time.
  for (const path of Object.keys(files)) utimesSync(join(root, path), long, long)
  commit()
  write('staged.ts', 'staged\n')
  // With its old time the file agrees with the index in every way. That it differs from the commit
  // can be seen only by comparing the index with the commit.
  utimesSync(join(root, 'staged.ts'), long, long)
  git('add', 'staged.ts')
  // As long as before, and at the time at which git has written down what it saw.
  write('quick.ts', 'b\n')
  git('add', 'quick.ts')
  write('quick.ts', 'c\n')
  const { mtime } = statSync(join(root, '.git/index'))
  utimesSync(join(root, 'quick.ts'), mtime, mtime)
  // This one has the doubtful time as well, but its text is the same. It has to be read, and then
  // must not be listed.
  utimesSync(join(root, 'touched.ts'), mtime, mtime)
  rmSync(join(root, 'gone.ts'))
  write('new.ts', 'new\n')

  const look = async (folder?: string) => {
    const page = reviewer(program, folder)
    granted(await page.choose(root, 'round'))
    const [{ workspace: first }] = page.heard('quality:first-changes') as [FirstChanges]
    const { reviewWorkspace: whole } = granted(await page.reviewWorkspace({ scope: 'round' }))
    const textsOf = ({ changes }: typeof first) => changes.map(({ path, after }) => [path, after])
    // The quick answer and the full one must agree in paths, order and texts. Each look opens its
    // own page, so nothing is remembered from the one before.
    expect(textsOf(first)).toEqual(textsOf(whole))
    return { folder: page.folder, source: first.source, changes: textsOf(first) }
  }
  const first = await look()
  expect(first.changes).toEqual([
    ['gone.ts', ''],
    ['new.ts', 'new\n'],
    ['quick.ts', 'c\n'],
    ['staged.ts', 'staged\n'],
  ])
  // The next time there is a round to go on with, which a commit does not end.
  git('commit', '--quiet', '--all', '--message', 'Next')
  // The commit has taken in the earlier edits, but the round still compares with its own
  // beginning. It therefore shows the four changes from before and this one, which sorts between
  // quick.ts and staged.ts.
  write('same.ts', 'b\n')
  const second = await look(first.folder)
  expect([first.source, second.source]).toEqual(['git', 'round'])
  expect(second.changes).toEqual([...first.changes.slice(0, 3), ['same.ts', 'b\n'], first.changes[3]])

  // Without the code that the round began with, its user is told so, and can begin another one.
  const [name = ''] = readdirSync(join(first.folder, 'reviews'))
  const kept = join(first.folder, 'reviews', name)
  // The list still names a baseline, but its texts are gone. Rounds.isLost finds this out, and
  // comparing fails with the message for it instead of showing everything as new.
  for (const file of readdirSync(kept)) if (file !== 'rounds.json') rmSync(join(kept, file))
  const page = reviewer(program, first.folder)
  granted(await page.choose(root, 'round'))
  expect((await page.reviewWorkspace({ scope: 'round' })).error).toBe(lostBeginning)
  granted(await page.reviewWorkspace({ scope: 'round', reset: true }))
  write('same.ts', 'c\n')
  const { changes } = granted(await page.reviewWorkspace({ scope: 'round' })).reviewWorkspace
  // The new round begins with what was on the disk at the reset, so the earlier text is 'b'.
  expect(changes.map(({ before, after }) => [before, after])).toEqual([['b\n', 'c\n']])
})

test('a repair goes only onto the text that it was made for', async () => {
  const { root, write } = projectOf({ 'a.ts': 'broken\r\n' })
  // Has the same text as the project's own file, so that a repair through a link can't be refused
  // merely because the text doesn't fit. The config file below gets it for the same reason.
  const others = projectOf({ 'a.ts': 'broken\r\n' })
  symlinkSync(join(others.root, 'a.ts'), join(root, 'link.ts'))
  symlinkSync(others.root, join(root, 'linked'))
  write('.GIT/config', 'broken\r\n')
  const { choose, applyRemediation, revertRemediation, answers } = reviewer(program)
  granted(await choose(root))
  const text = () => readFileSync(join(root, 'a.ts'), 'utf8')
  const patch = { path: 'a.ts', before: 'broken\r\n', after: 'whole\r\n' }
  answers.push(null)
  expect(await applyRemediation(patch)).toMatchObject({ success: true, canceled: true })
  expect(text()).toBe(patch.before)
  granted(await applyRemediation(patch))
  expect(text()).toBe(patch.after)
  write('a.ts', 'somebody was here\n')
  // Applying expects the text before the repair and reverting the one after it. This text is
  // neither, so both have to refuse and leave it.
  for (const change of [applyRemediation, revertRemediation]) {
    expect((await change(patch)).error).toMatch(/has changed/)
  }
  expect(text()).toBe('somebody was here\n')
  write('a.ts', patch.after)
  granted(await revertRemediation(patch))
  expect(text()).toBe(patch.before)
  const outside = ['../a.ts', '/etc/hosts', '.git/config', 'C:/x', 'x\\..\\..\\a']
  // The last three lie inside the project by their names: a link to a file, a path through a
  // linked folder, and git's folder in capitals, which is the same folder where case doesn't
  // count.
  for (const path of [...outside, 'link.ts', 'linked/a.ts', '.GIT/config'])
    expect((await applyRemediation({ ...patch, path })).success, path).toBe(false)
  expect(readFileSync(join(others.root, 'a.ts'), 'utf8')).toBe(patch.before)
})

test('new tests never take the place of a file, and take nothing along when they can’t be written', async () => {
  const { root } = projectOf({ 'package.json': '{}', 'a.test.ts': 'mine\n', 'old/mine.test.ts': 'mine\n' })
  const before = readdirSync(root, { recursive: true })
  const { choose, writeTests, questions } = reviewer(program)
  granted(await choose(root))
  const draft = (path: string) => ({ path, content: "import { test } from 'vitest'\n" })
  // The first draft could be written, but the second has a file in its place. Both are refused
  // together, as the comparison with the listing further down shows.
  expect((await writeTests([draft('test/b.test.ts'), draft('a.test.ts')])).error).toMatch(/exists already/)
  for (const path of ['src/b.ts', 'vite.config.ts', 'src/.hooks/test/b.yml', 'Makefile']) {
    expect((await writeTests([draft('test/b.test.ts'), draft(path)])).error).toMatch(/no place for a test/)
  }
  // The one question belongs to the call before the loop. Paths that are no place for a test are
  // refused before the user is asked.
  expect(questions).toHaveLength(1)
  // Three starting points: a folder that is missing, one that has a file of the user's, and a
  // missing one inside that. New folders have to go again, and the existing one has to stay with
  // its file.
  for (const folder of ['test', 'old', 'old/new']) {
    // The last one needs a folder where the first has become a file.
    const paths = ['b.test.ts', 'inner/b.test.ts', 'b.test.ts/c.test.ts'].map((name) => `${folder}/${name}`)
    expect((await writeTests(paths.map(draft))).success).toBe(false)
    expect(readdirSync(root, { recursive: true }), folder).toEqual(before)
  }
  // The draft imports vitest, which the package.json doesn't declare, so it is written but needs
  // an installation.
  expect(await writeTests([draft('test/b.test.ts')])).toMatchObject({ success: true, installNeeded: true })
  expect(questions.at(-1)).toMatchObject({ kind: 'confirm', values: { files: 'test/b.test.ts' } })
  expect(readFileSync(join(root, 'a.test.ts'), 'utf8')).toBe('mine\n')
})

test('new tests that use a package need it declared and installed', async () => {
  const { root } = projectOf({
    'package.json': '{"devDependencies": {"@our/here": "1", "away": "1"}}',
    'node_modules/@our/here/index.js': '',
    'node_modules/undeclared/index.js': '',
  })
  const needs = (name: string) => needPackages(root, [{ path: 'a.test.ts', content: `import '${name}'\n` }])
  expect(await Promise.all(['@our/here/part', 'node:fs', './a'].map(needs))).toEqual([false, false, false])
  // The first is declared but not installed, the second installed but not declared. Either one is
  // enough to need an installation.
  expect(await Promise.all(['away', 'undeclared'].map(needs))).toEqual([true, true])
})

test('checks run after the user has seen their commands, and end when they are stopped', async () => {
  const script = (code: string) => `node -e "${code}"`
  const { root, write } = projectOf({
    'package.json': JSON.stringify({
      scripts: { typecheck: script('console.log(6*7)'), test: script('process.exit(3)') },
    }),
  })
  const { choose, runChecks, cancelVerification, questions, answers, heard } = reviewer(program)
  granted(await choose(root))
  answers.push(null)
  expect(await runChecks(['typecheck', 'test'])).toMatchObject({
    success: true,
    canceled: true,
    evidence: [],
  })
  const { evidence } = granted(await runChecks(['typecheck', 'test']))
  expect(questions, 'a no counts for this time').toHaveLength(2)
  expect(questions.at(-1)).toMatchObject({
    values: { commands: expect.stringContaining('npm run typecheck') },
  })
  expect(evidence.map(({ kind, status, exitCode }) => [kind, status, exitCode])).toEqual([
    ['typecheck', 'pass', 0],
    ['test', 'fail', 3],
  ])
  // The command itself says only 6*7, so 42 can't come from a command that is merely repeated in
  // the output.
  expect(evidence[0]!.stdout).toContain('42')

  const endless = script("require('fs').writeFileSync('started', ''); setInterval(() => {}, 1000)")
  write('package.json', JSON.stringify({ scripts: { test: endless } }))
  const asked = questions.length
  const running = runChecks(['typecheck', 'test'])
  // The script writes this file once it runs, so the stop below meets a running process and not
  // one that is still to start.
  await vi.waitFor(() => expect(existsSync(join(root, 'started'))).toBe(true), 30_000)
  expect(questions.length).toBe(asked)
  // The package.json has no typecheck script any more, so only one of the two checks counts.
  expect(heard('quality:verification-progress').at(-1)).toEqual({ title: 'Tests', completed: 0, total: 1 })
  expect(await cancelVerification()).toEqual({ success: true, canceled: true })
  // A stopped run ends in the ordinary way, marked as canceled and without evidence; it doesn't
  // reject.
  expect(await running).toMatchObject({ success: true, canceled: true, evidence: [] })
})

test('each project asks for its own commands, which learn nothing of ours and end with their page', async () => {
  vi.stubEnv('KORRINDAL_MODEL_KEY', 'key_9f8e7d6c')
  const script = (code: string) => `node -e "${code}"`
  const endless = "require('fs').writeFileSync('pid', String(process.pid)); setInterval(() => {}, 1000)"
  // Both projects have the same typecheck, which prints its environment. The test of the first
  // ends at once, that of the second writes down its process id and never ends.
  const [first, other] = ['0', endless].map((test) => {
    const scripts = { typecheck: script('console.log(JSON.stringify(process.env))'), test: script(test) }
    return projectOf({ 'package.json': JSON.stringify({ scripts }) })
  }) as [ReturnType<typeof projectOf>, ReturnType<typeof projectOf>]
  const { choose, runChecks, questions, answers, leave } = reviewer(program)
  granted(await choose(first.root))
  const { evidence } = granted(await runChecks(['typecheck']))
  // Proves that the environment was really printed; only then does the missing key in the next
  // line mean something.
  expect(evidence[0]!.stdout).toContain('"PATH"')
  expect(evidence[0]!.stdout).not.toContain('key_9f8e')
  granted(await runChecks(['typecheck']))
  expect(questions).toHaveLength(1)
  answers.push(null)
  // The yes from before was for typecheck alone. Together with a check that wasn't agreed to, the
  // whole run asks again.
  expect(await runChecks(['typecheck', 'test']), 'one of them is new').toMatchObject({ canceled: true })

  granted(await choose(other.root))
  answers.push(null)
  expect(await runChecks(['typecheck']), "a stranger's, which is called the same").toMatchObject({
    canceled: true,
  })
  // Not awaited, because this check ends only with its page.
  void runChecks(['test'])
  const pid = join(other.root, 'pid')
  // The file exists for a moment before the id is in it, so waiting for its existence alone could
  // read an empty text.
  await vi.waitFor(() => expect(existsSync(pid) && readFileSync(pid, 'utf8')).toBeTruthy(), 30_000)
  leave()
  // Signal 0 ends nothing and only asks whether the process exists; ESRCH says that there is none.
  await vi.waitFor(() => expect(() => process.kill(Number(readFileSync(pid, 'utf8')), 0)).toThrow('ESRCH'))
})
