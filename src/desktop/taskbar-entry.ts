import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import icon from '../base/app-logo.svg?raw'

/**
 * A browser gives its window the small icon of its page. Taskbars and switchers of Linux look for a larger one in the entry
 * of the window's class, with the name and the command of what is kept there. It appears in no menu.
 */
export async function writeTaskbarEntry(): Promise<void> {
  const shared = process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Korrindal',
    'Icon=korrindal',
    `Exec=${[process.execPath, ...process.argv.slice(1)].map(quoted).join(' ')}`,
    'StartupWMClass=korrindal',
    'NoDisplay=true',
  ]
  await keep(join(shared, 'icons/hicolor/scalable/apps/korrindal.svg'), icon)
  await keep(join(shared, 'applications/korrindal.desktop'), `${entry.join('\n')}\n`)
}

/** Taskbars read everything anew when one of these changes. */
async function keep(path: string, text: string) {
  if ((await readFile(path, 'utf8').catch(() => '')) === text) return
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, text)
}

/** As entries want it: quotes hold a word together, and what is said of a field begins with a percent sign. */
const quoted = (word: string) =>
  `"${word
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`
