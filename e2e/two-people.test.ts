/*
 * Plays two people who edit one file in two clones of a repository, each with an app of their own,
 * while git pulls, branch switches and a formatting commit hook change the file underneath. Each
 * person remembers the last words they wrote per endpoint, and after the steps that could lose
 * something the test waits until the app shows them all without asking about a conflict. A seeded
 * sequence picks what happens, so the same seed gives the same choices again. At the end both are
 * brought together, and one document must hold the words of both.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { randomSequence } from '../src/base/test/random-sequence'
import { openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { patienceMs } from './patience'

/**
 * More rounds reach more combinations, at the cost of time; five is the default.
 */
const rounds = Number(process.env.KORRINDAL_ROUNDS ?? 5)
const names = ['orders', 'pets', 'users', 'carts', 'prices', 'stocks', 'bills', 'labels']
const beginning = `openapi: 3.1.0
info:
  title: Shop
  version: '1'
paths:
${names
  .map(
    (name) => `  /${name}:
    get:
      summary: "${name}"
      description: none
      tags: [ "${name}" ]
      responses:
        "200": { description: "ok" }
`,
  )
  .join('')}`

/** Runs on each commit: quotes and blanks of its own, and another indentation once somebody wants it. */
const formatter = `import { readFileSync, writeFileSync } from 'node:fs'
const text = readFileSync('api.yaml', 'utf8')
const step = /\\n( +)\\//.exec(text)[1].length
const wanted = process.env.OTHER_WIDTH ? 6 - step : step
writeFileSync('api.yaml', text
  .replaceAll('"', "'").replace(/\\[ ('\\w+') \\]/g, '[$1]')
  .replace(/^ +/gm, (blanks) => ' '.repeat((blanks.length / step) * wanted)))
`

test('two people work on one repository, with branches and a formatter, and nothing of either is lost', async () => {
  const folder = temporaryHome()
  // Runs git in one of the clones and returns its output. A name and address go along with each
  // call, so commits work without any git settings. A failing command throws and ends the test.
  const git = (at: string, ...args: string[]) =>
    execFileSync(
      'git',
      ['-C', join(folder, at), '-c', 'user.name=x', '-c', 'user.email=x@localhost', ...args],
      {
        encoding: 'utf8',
        stdio: 'pipe',
      },
    )
  // A bare repository has no working files, so both can push to its main branch.
  execFileSync('git', ['init', '--bare', '-b', 'main', join(folder, 'shared')], { stdio: 'pipe' })
  const people = await Promise.all(
    ['ada', 'ben'].map(async (name) => {
      execFileSync('git', ['clone', join(folder, 'shared'), join(folder, name)], { stdio: 'pipe' })
      const file = join(folder, name, 'api.yaml')
      const hook = join(folder, name, '.git/hooks/pre-commit')
      writeFileSync(join(folder, name, '.git/format.mjs'), formatter)
      const app = await openApp()
      return {
        name,
        file,
        hook,
        app,
        store: await documentStoreOf(app.page),
        words: new Map<string, string>(),
      }
    }),
  )
  const [ada, ben] = people as [(typeof people)[number], (typeof people)[number]]
  writeFileSync(ada.file, beginning)
  git('ada', 'add', '.')
  git('ada', 'commit', '-m', 'Begin')
  git('ada', 'branch', 'empty')
  git('ada', 'push', 'origin', 'main')
  git('ben', 'pull', 'origin', 'main')
  // The hook comes after the first commit, so the beginning goes in as it is written above and
  // gets formatted with a later commit.
  for (const { name, file, hook, store } of people) {
    writeFileSync(hook, '#!/bin/sh\nnode .git/format.mjs && git add api.yaml\n')
    // Git skips a hook that is not executable.
    chmodSync(hook, 0o755)
    // An orphan branch starts without history, and with its files removed it has no api.yaml. Its
    // commit has to bypass the hook, which would fail to read that file.
    git(name, 'checkout', '--orphan', 'without')
    git(name, 'rm', '-rf', '.')
    git(name, 'commit', '--allow-empty', '--no-verify', '-m', 'Nothing')
    git(name, 'checkout', 'main')
    await store.call('openPaths', [file])
  }

  const next = randomSequence(Number(process.env.KORRINDAL_FAULT_SEED ?? 1))
  const random = (below: number) => Math.floor(next() * below)
  const documentOf = async ({ store }: typeof ada) => (await store.state()).documents[0]!
  /** The page has heard of the file. */
  const settled = (person: typeof ada) =>
    vi.waitFor(async () => {
      const { documents, conflicts } = await person.store.state()
      const { value, dirty } = documents[0]!
      expect(conflicts, `${person.name} is asked`).toEqual([])
      // With unsaved edits the text may differ from the file; without them it must be the same to
      // the letter.
      if (!dirty) expect(value).toBe(readFileSync(person.file, 'utf8'))
      // Holds for saved and unsaved text alike: whatever this person last wrote has to be there.
      expect([...person.words.values()].filter((word) => !value.includes(word))).toEqual([])
    }, patienceMs)
  let count = 0
  /** Each writes about endpoints of their own, and both add others in the same place. */
  const write = async (person: typeof ada, mayAdd = true) => {
    // Ada gets the even places (orders, users, prices, bills) and Ben the odd ones, so they never
    // rewrite the same description.
    const own = names.filter((_, at) => at % 2 === (person === ada ? 0 : 1))
    const name = own[random(own.length)]!
    // The counter runs across both people and the full stop closes the number, so "ada 1." is not
    // found by mistake inside "ada 12.".
    const word = `${person.name} ${++count}.`
    const { id } = await documentOf(person)
    // Goes from the path over as few whole lines as possible to its first description and replaces
    // the rest of that line.
    await person.store.replace(id, `(/${name}:\\n(?:.*\\n)*?\\s+description: ).*`, `$1"${word}"`)
    // Kept by endpoint, so a new word takes the place of the one it overwrote and the old one is
    // no longer expected.
    person.words.set(name, word)
    if (!mayAdd || random(3) > 0) return
    const path = `/${person.name}${count}:`
    // At the end, with the indentation of the first one.
    await person.store.replace(id, '\\n( +)(/[^]*)$', `\n$1$2$1${path}\n$1$1summary: new\n`)
    person.words.set(path, path)
  }
  const pull = async (person: typeof ada) => {
    git(person.name, 'pull', '--no-rebase', '--no-edit', 'origin', 'main')
    await settled(person)
  }
  const push = ({ name }: typeof ada) => git(name, 'push', 'origin', 'main')
  const commit = async (person: typeof ada) => {
    // Saving comes first, as git commits what is on disk. The hook then rewrites the file, and the
    // app has to take that in as a change from outside.
    expect(await person.store.call('save', (await documentOf(person)).id)).toBe(true)
    git(person.name, 'commit', '--allow-empty', '-am', 'Work')
  }
  /** The pull comes while something is not saved, and so does the formatter. */
  const share = async (person: typeof ada) => {
    await write(person)
    await pull(person)
    await commit(person)
    await write(person)
    // The text written since the commit is still unsaved when the formatted file arrives, and both
    // have to survive.
    await settled(person)
    push(person)
  }

  for (let round = 0; round < rounds; round++) {
    // The order changes each round, so both get to be the one who pulls onto work already pushed.
    const [first, second] = round % 2 ? [ben, ada] : [ada, ben]
    await write(second)
    // Git hands the environment on to its hook, so in about one round in four the first person's
    // commits switch the indentation: 6 - 2 makes 4, and 6 - 4 makes 2.
    if (random(4) === 0) process.env.OTHER_WIDTH = '1'
    await share(first)
    delete process.env.OTHER_WIDTH
    await share(second)
    // The longer part below runs in about one round in three.
    if (random(3) > 0) continue

    // Both commit before they hear of each other: git itself brings that together.
    await pull(first)
    await commit(first)
    push(first)
    await pull(second)
    await commit(second)
    push(second)
    await pull(first)
    for (const person of people) {
      // No new paths here: both would add them at the same place, and git would stop with a
      // conflict that it cannot settle itself.
      await write(person, false)
      await commit(person)
    }
    push(first)
    // The other push has moved the shared branch on, so git would refuse this one without a pull
    // first.
    await pull(second)
    push(second)
    await pull(first)

    // Closed with edits that nobody has saved, and opened after a pull.
    await write(second)
    await second.app.quit()
    await write(first, false)
    await commit(first)
    push(first)
    // Plain git and not the helper above, which would wait for an app that is closed.
    git(second.name, 'pull', '--no-rebase', '--no-edit', 'origin', 'main')
    // The same home brings back the unsaved edits. The store belongs to the old page and has to be
    // fetched anew.
    second.app = await openApp({ home: second.app.home })
    second.store = await documentStoreOf(second.app.page)
    await settled(second)

    // A branch without the file asks who has edits; the others wait.
    git(second.name, 'checkout', 'without')
    await vi.waitFor(async () => expect((await second.store.state()).conflicts).toHaveLength(1), patienceMs)
    // Half of the time the question is answered, otherwise it stays open. Either way it must be
    // gone once the file is back.
    if (random(2) === 0) await second.store.call('resolve', (await documentOf(second)).id, false)
    git(second.name, 'checkout', 'main')
    await settled(second)
    expect(git(second.name, 'status', '--porcelain')).toBe('')
    git(first.name, 'checkout', 'without')
    // The file must stay away: if the app wrote it again, git would list it here.
    await vi.waitFor(() => expect(git(first.name, 'status', '--porcelain')).toBe(''))
    await new Promise((resolve) => setTimeout(resolve, 1000))
    git(first.name, 'checkout', 'main')
    await settled(first)
    expect(git(first.name, 'status', '--porcelain')).toBe('')
  }
  // One after the other: Ada pushes first and Ben merges that into his work, so Ada needs one more
  // pull to have everything.
  for (const person of [ada, ben]) {
    await pull(person)
    await commit(person)
    push(person)
  }
  await pull(ada)
  const { value } = await documentOf(ada)
  const words = people.flatMap((person) => [...person.words.values()])
  expect(words.filter((word) => !value.includes(word))).toEqual([])
  for (const { app } of people) await app.quit()
}, 600_000)
