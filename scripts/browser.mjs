// Finds the Chromium-family browser that shows the window.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const names = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'brave-browser',
]

const installed = {
  darwin: ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].map(
    (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
  ),
  win32: [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA]
    .filter(Boolean)
    .flatMap((folder) =>
      [
        'Google\\Chrome\\Application\\chrome.exe',
        'Microsoft\\Edge\\Application\\msedge.exe',
        'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
        'Chromium\\Application\\chrome.exe',
      ].map((path) => join(folder, path)),
    ),
}

/** The browser's path, or undefined. KORRINDAL_BROWSER wins. */
export function findBrowser() {
  if (process.env.KORRINDAL_BROWSER) return process.env.KORRINDAL_BROWSER
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap((folder) => names.map((name) => join(folder, name)))
  return [...(installed[process.platform] ?? []), ...onPath].find((path) => existsSync(path))
}

/** Finds a browser, on Debian as root by installing one, or ends with the sentence that helps. */
export function needBrowser() {
  const found = findBrowser()
  if (found) return found
  if (process.getuid?.() === 0 && existsSync('/etc/debian_version')) {
    console.log('Installing Chromium, which shows the window…')
    const apt = (...args) =>
      spawnSync('apt-get', args, {
        stdio: ['ignore', 'ignore', 'inherit'],
        env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      }).status === 0
    if (
      apt('update', '-qq') &&
      apt('install', '-y', '-qq', '--no-install-recommends', 'chromium', 'fonts-liberation')
    )
      return findBrowser()
  }
  const how = /debian|ubuntu/i.test(
    existsSync('/etc/os-release') ? readFileSync('/etc/os-release', 'utf8') : '',
  )
    ? 'for example with "sudo apt-get install chromium"'
    : 'for example from https://www.google.com/chrome'
  console.error(
    `Korrindal shows its window with Chromium, Chrome, Edge or Brave. Install one, ${how}, or name it in KORRINDAL_BROWSER.`,
  )
  process.exit(1)
}
