// Finds the Chromium-family browser that shows the window.
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { installOnDebian } from './debian.mjs'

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
  // Whoever may not install for everybody has them at home.
  darwin: ['/Applications', join(homedir(), 'Applications')].flatMap((folder) =>
    ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'].map(
      (name) => `${folder}/${name}.app/Contents/MacOS/${name}`,
    ),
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

/** Without one there is no window, and any browser anywhere shows the page. */
export const hasDisplay = () =>
  process.env.KORRINDAL_HEADLESS === '1' ||
  process.platform !== 'linux' ||
  Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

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
  if (installOnDebian('Chromium, which shows the window', 'chromium', 'fonts-liberation'))
    return findBrowser()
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
