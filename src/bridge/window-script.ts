// Runs in our own window before the page, and again on every reload. Publishes the host's services.
import { bytesOf } from '../base/base64'
import { latinKey } from '../base/latin-key'
import { learnFilePaths } from './file-paths'
import { fetchMissingCode } from './missing-code'
import { behaveAsApplication } from './own-window'
import { beginZoomed } from './own-zoom'
import { sealWith } from './page-seal'
import { fetchSeal, fetchTexts, openSocket, pageName, storageKey, takeNoMoreCode } from './page-session'
import { answerQuitRequests } from './quit'
import { sealedStorage } from './sealed-storage'
import { createServices } from './services'
import { lineOver } from './socket-line'

fetchMissingCode()

const { platform = '', arguments: given = '' } = document.currentScript?.dataset ?? {}
const flags = given.split(' ')
const chatStorage = flags.includes('--korrindal-chat-storage-v2')
const isOwnWindow = flags.includes('--korrindal-own-window')
const flagValue = (name: string) =>
  flags.find((flag) => flag.startsWith(`--korrindal-${name}=`))?.split('=')[1]
beginZoomed(Number(flagValue('zoom')) || 1)

const key = fetchSeal()
const seal = key && sealWith(key)
const storage = sealedStorage(localStorage, seal, storageKey)
Object.defineProperty(window, 'localStorage', { value: storage })
Object.defineProperty(window, 'pageSeal', { value: seal })

/** What this page has not sent yet waits in the browser, as at every other farewell. */
const loadAnew = () => location.reload()
const line = lineOver({
  connect: (heard) => openSocket(heard, loadAnew),
  isHost: (proof) => seal?.unseal(bytesOf(proof)) === pageName,
  fetchTexts,
  onEnded: takeNoMoreCode,
  onLost: loadAnew,
})
const quit = answerQuitRequests(line, chatStorage)

const services = createServices(line, {
  platform,
  language: flagValue('language'),
  isPackaged: flags.includes('--korrindal-packaged'),
  seesFilePaths: isOwnWindow,
  getPathForFile: learnFilePaths(line),
  onBeforeQuit: quit.onBeforeQuit,
})
if (!chatStorage) {
  for (const name of ['readSession', 'titles', 'patch', 'onBeforeQuit']) {
    Reflect.deleteProperty(services.chatSessionsApi, name)
  }
}
// A browser tab opens the page of Cloud itself; the host may have no browser at all.
if (!isOwnWindow) Reflect.deleteProperty(services, 'cloudHostingApi')

const publish = (name: string, value: unknown) =>
  Object.defineProperty(window, name, { value, enumerable: true })
for (const [name, service] of Object.entries(services)) {
  publish(name, name === 'oauth2Api' ? service : Object.freeze(service))
}

window.addEventListener('resize', () => line.notify('window:resized'))
// When the system closes the window nobody can be asked any more: what is pending goes out now. A busy browser drops
// the last words of a page that hides, so most of it goes before.
for (const type of ['beforeunload', 'pagehide'])
  window.addEventListener(type, () => void quit.flush().catch(() => {}))
if (isOwnWindow)
  behaveAsApplication({
    platform,
    develop: flags.includes('--korrindal-develop'),
    quit: services.desktopApi.close,
    zoom: (step) => line.notify('window:zoom', { step }),
    toggleFullscreen: () => line.notify('window:toggle-fullscreen'),
  })
// A file dropped where nothing takes it would replace the application.
for (const type of ['dragover', 'drop']) {
  window.addEventListener(type, (event) => {
    if ((event as DragEvent).dataTransfer?.types.includes('Files')) event.preventDefault()
  })
}
// Keys that nothing in the page has taken would reach the browser, which closes or opens windows with them.
const browserKeys = [...'dhjlnostuw', 'f4']
window.addEventListener('keydown', (event) => {
  // On a Mac the control key moves the cursor.
  const isCommand = platform === 'darwin' ? event.metaKey : event.ctrlKey
  if (isCommand && !event.altKey && browserKeys.includes(latinKey(event))) event.preventDefault()
})
