/*
 * Checks the command that changes the folder in two ways: a real shell runs it with hostile folder
 * names, and its exact text is compared for each platform. The text comparison covers PowerShell
 * on any system, as the platform is an argument.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { changeFolderCommand } from './change-folder-command'

test
  .skipIf(process.platform === 'win32')
  .each(['My APIs', '$(touch hacked)', '`touch hacked`', `it's "quoted" \\ and $HOME!`])(
  'a shell goes to the folder named %s and does nothing else',
  (name) => {
    const home = mkdtempSync(join(tmpdir(), 'korrindal-cd-'))
    onTestFinished(() => rmSync(home, { recursive: true, force: true }))
    mkdirSync(join(home, name))
    const command = changeFolderCommand(join(home, name), 'linux')!
    // The new folder is empty, so `ls` must add nothing to the path; a name that the shell
    // expanded would lead elsewhere.
    expect(execFileSync('sh', ['-c', `${command} && pwd && ls`], { cwd: home, encoding: 'utf8' })).toBe(
      `${join(home, name)}\n`,
    )
  },
)

test.each([
  ['/home/me/My APIs', 'linux', 'cd "/home/me/My APIs"'],
  ['C:\\My APIs', 'win32', 'cd "C:\\My APIs"'],
  ["C:\\$(calc) it's [1]", 'win32', "cd -LiteralPath 'C:\\$(calc) it''s [1]'"],
  ['/tmp/\u0003rm -rf ~\n', 'linux', null],
])('%j on %s', (folder, platform, command) => {
  expect(changeFolderCommand(folder, platform)).toBe(command)
})
