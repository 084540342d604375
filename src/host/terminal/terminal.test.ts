/*
 * Runs serveTerminal with a real shell behind a test host and talks to it as a page does: ask
 * sends requests, heard collects what was broadcast. Output arrives in pieces and at its own time,
 * so the tests join it and poll for a text. The shell often has to compute that text, as in $((6 *
 * 7)), because the terminal also echoes what is typed, and the echo alone must not satisfy a
 * check.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveTerminal } from './serve-terminal'

function terminalForTests() {
  // A fixed shell and prompt keep the output independent of whoever runs the tests.
  vi.stubEnv('SHELL', '/bin/sh')
  vi.stubEnv('PS1', '$ ')
  vi.stubEnv('ENV', '')
  const { host, folder } = hostForTests()
  onTestFinished(() => host.shutdown())
  const documents = mkdtempSync(join(folder, 'apis-'))
  // No such document is ever written: only its folder counts.
  serveTerminal(host, async () => join(documents, 'pets.yaml'))
  const page = windowOf(host)
  const shown = () =>
    page
      .heard('terminal:data')
      .map(({ data }) => data)
      .join('')
  const type = (data: string) => page.ask('terminal:write', { data })
  // Resolved, since the temporary folder may lie behind a link and pwd may print the real path.
  return { host, page, shown, type, documents: realpathSync(documents) }
}

test.skipIf(process.platform === 'win32')('a shell in the folder of the document', async () => {
  const { page, shown, type, documents } = terminalForTests()
  const starts = await Promise.all([page.ask('terminal:start', {}), page.ask('terminal:start', {})])
  expect(starts).toEqual([{ started: true }, { started: true }])
  // stty names the rows first, hence "31 93" below.
  await page.ask('terminal:resize', { cols: 93, rows: 31 })
  await type('pwd; stty size; echo "grüß $((20 + 3)) 🐚"\r')
  await expect.poll(shown).toContain('grüß 23 🐚')
  expect(shown()).toContain(`\r\n${documents}\r\n31 93\r\n`)

  // A command that runs for ever ends with the interrupt key, and the shell lives on.
  await type('echo $((6 * 7)) s; sleep 1000\r')
  await expect.poll(shown).toContain('42 s')
  await type('\u0003')
  await expect.poll(shown).toContain('^C')
  await type('exit 7\r')
  await expect.poll(() => page.heard('terminal:exit')).toEqual([{ code: 7 }])

  // Reopening and a new command may come together: both get the same new shell.
  await Promise.all([page.ask('terminal:restart', {}), page.ask('terminal:start', {})])
  await type('echo again $((1 + 1))\r')
  // This restart meets a living shell and must leave it alone: a replaced one would show as a
  // second exit.
  await page.ask('terminal:restart', {})
  await expect.poll(shown).toContain('again 2')
  expect(page.heard('terminal:exit')).toHaveLength(1)
})

test.skipIf(process.platform === 'win32')(
  'a page that is loaded anew sees what was there, and answers nothing again',
  async () => {
    const { host, page, shown, type } = terminalForTests()
    await page.ask('terminal:start', {})
    // A terminal answers these by itself, as if typed: where the cursor is, what kind it is, which
    // background it has. Repeated to a new page, they would be answered again, into the shell's
    // input.
    const questions = ['\x1b[6n', '\x1b[c', '\x1b]11;?\x07']
    // printf turns \033 into the escape character and puts "one" in place of %s, so "done" appears
    // in the output but not in the echo.
    await type(`printf 'a\\033[6nb\\033[cc\\033]11;?\\007d%s\\n' one\r`)
    await expect.poll(shown).toContain('done')
    for (const question of questions) expect(shown()).toContain(question)
    page.leave()
    const next = windowOf(host)
    await next.ask('terminal:start', { isNewScreen: true })
    const seen = () =>
      next
        .heard('terminal:data')
        .map(({ data }) => data)
        .join('')
    // The three letters stand side by side once the questions between them are gone.
    await expect.poll(seen).toContain('abcdone')
    for (const question of questions) expect(seen()).not.toContain(question)
  },
)

test.skipIf(process.platform === 'win32')('a command never becomes the input of a program', async () => {
  const { page, shown, type, documents } = terminalForTests()
  // Not awaited: the typing below has to wait for the shell by itself.
  void page.ask('terminal:start', {})
  // No return follows. If the command were merely added to this line, the shell would read "half
  // typedecho one" and fail.
  await type('half typed')
  await expect.poll(shown).toContain('half typed')
  expect(await page.ask('terminal:run', { command: 'echo one $((1 + 1))' })).toEqual({})
  await expect.poll(shown).toContain('one 2')

  // The first program of the pipe ends at once, so the one in front has to be found without it.
  // The last true keeps sh from giving its process over to cat.
  await type(`true | sh -c 'cat /dev/tty > ${documents}/notes; true'\rfor the program\r`)
  // Once the file holds the text, cat is certainly the one reading the terminal.
  await expect.poll(() => readFileSync(join(documents, 'notes'), 'utf8')).toContain('for the program')
  expect(await page.ask('terminal:run', { command: 'echo lost' })).toEqual({ busyWith: 'sh' })
  await type('\u0003sh\r')
  // Another shell is as good.
  expect(await page.ask('terminal:run', { command: 'echo two $((1 + 2))' })).toEqual({})
  await expect.poll(shown).toContain('two 3')
  expect(shown()).not.toContain('lost')
})

test.skipIf(process.platform === 'win32')(
  'a flood arrives whole, in order and in few pieces, also when the shell ends with it',
  async () => {
    const { page, shown, type } = terminalForTests()
    await page.ask('terminal:start', {})
    await type('seq 1 50000; exit\r')
    // The exit is awaited first and the text then read just once, so all output must have gone out
    // before the exit is told.
    await expect.poll(() => page.heard('terminal:exit')).toHaveLength(1)
    // The terminal turns each line feed into a return and a line feed.
    const numbers = Array.from({ length: 50_000 }, (_, place) => place + 1).join('\r\n')
    expect(shown().endsWith(`\r\n${numbers}\r\n`)).toBe(true)
    // 50,000 lines in fewer than 200 messages: output has to be gathered before it is sent.
    expect(page.heard('terminal:data').length).toBeLessThan(200)
  },
)

test.skipIf(process.platform === 'win32')('a long paste is read by a program that prints it', async () => {
  const { page, shown, type } = terminalForTests()
  await page.ask('terminal:start', {})
  // In raw mode without echo, cat gives back exactly what it gets, returns included. The octal 144
  // is a "d", so "ready" can't come from the echo of this line.
  await type(String.raw`stty raw -echo; printf 'rea\144y'; cat`)
  await type('\r')
  await expect.poll(shown).toContain('ready')
  // Together 538,890 characters, far more than a terminal's input buffer takes at once: the rest
  // must wait until cat has read.
  const text = Array.from({ length: 50_000 }, (_, line) => `line ${line}\r`).join('')
  await type(text)
  await expect.poll(() => shown().endsWith(text)).toBe(true)
})

test.skipIf(process.platform === 'win32')(
  'a page that comes later shows what was there, and asks nothing anew',
  async () => {
    const { host, page, shown, type } = terminalForTests()
    await page.ask('terminal:start', {})
    // As an editor does; the second switch arrives in two pieces.
    await type(
      String.raw`printf '\033[?1049;1h\033[?20'; sleep 0.1; printf '04l\\033[6n'; echo there $((1 + 1))`,
    )
    await type('\r')
    await expect.poll(shown).toContain('there 2')
    page.leave()

    const next = windowOf(host)
    await next.ask('terminal:start', { isNewScreen: true })
    // What went out together as 1049;1h comes back as two switches, and the 2004l that was cut in
    // two comes back whole.
    for (const mode of ['1049h', '1h', '2004l']) {
      const data = expect.stringContaining(`\x1b[?${mode}`)
      expect(next.heard('terminal:data')).toContainEqual({ data })
    }

    // The first message to a new page already holds the past, without the question in it.
    const [{ data: past }] = next.heard('terminal:data') as [{ data: string }]
    expect(past).toContain('there 2')
    expect(past).not.toContain('\x1b[6n')

    // A killed program leaves no switch behind.
    await next.ask('terminal:write', { data: 'kill -9 $$\r' })
    await expect.poll(() => next.heard('terminal:exit')).toEqual([{ signal: 9 }])
    // The shell kills itself and can't tidy up, so the last data must do it. 2004 was off already
    // and needs no taking back.
    expect(next.heard('terminal:data').at(-1)!.data).toContain('\x1b[?1049l\x1b[?1l')
  },
)

test('a folder that is gone is refused in words', async () => {
  const { page, documents } = terminalForTests()
  mkdirSync(join(documents, 'there'))
  expect(await page.ask('terminal:start', { cwd: join(documents, 'gone') })).toMatchObject({
    started: false,
    error: expect.stringContaining('gone'),
  })
  // The refusal before must not spoil the terminal for a folder that exists.
  expect(await page.ask('terminal:start', { cwd: join(documents, 'there') })).toEqual({ started: true })
})

test.skipIf(process.platform === 'win32')(
  'a command that comes while the terminal opens runs there, also when its document is gone',
  async () => {
    const { page, shown, documents } = terminalForTests()
    // With the folder gone, the shell starts in the user's home folder instead.
    rmSync(documents, { recursive: true })
    // Not awaited, so that the command is asked for while the shell is still starting.
    const started = page.ask('terminal:start', {})
    await page.ask('terminal:run', { command: 'echo $((6 * 7))' })
    expect(await started).toEqual({ started: true })
    await expect.poll(shown).toContain('42')
  },
)
