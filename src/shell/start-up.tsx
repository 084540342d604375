import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { bootstrapWorkspace } from '../documents/use-document-store'
import { useVariablesStore } from '../documents/variables/variables-store'
import { i18n } from '../locales/i18n'
import { fetchPicture } from '../platform/fetch-picture'
import { showSavedFile } from '../platform/files/show-saved-file'
import { writeEverything } from '../platform/last-writes'
import { tellWhenLineIsDown } from '../platform/line-state'
import { i18nReady } from '../platform/texts-ready'
import { followDocuments } from '../tools/mock/follow-documents'
import { ChunkErrorBoundary } from '../ui-kit/chunk-error-boundary'
import { fetchPicturesBy } from '../ui-kit/markdown/asked-pictures'
import { WorkspacePlaceholder } from '../ui-kit/placeholders'
import { StartupFailureScreen } from '../ui-kit/startup-failure-screen'
import { useThemeStore } from '../ui-kit/theme/theme-store'
import { typeTogetherInFields } from '../ui-kit/typed-at-once'
import { AppRoot } from './app-root'
import { fetchAllCode } from './fetch-all-code'
import { receiveQuestions } from './host-questions/waiting-questions'
import { returnToLastPlace } from './last-place'
import { hasLoaded, loadAgainWhenReachable } from './load-again'
import { isOnlyPage } from './only-page'
import { fetchFirstPage, fetchNextPage } from './pages'

const outlinesAfterMs = 100

/** The road from an empty page to the first usable screen. */
export async function startUp() {
  // Before anything is painted, so that nobody sees the other theme flash by.
  document.documentElement.dataset.theme = useThemeStore.getState().currentTheme
  const root = createRoot(document.getElementById('root')!)
  // Mostly the first screen comes as soon as its outlines would.
  const outlines = setTimeout(() => root.render(<WorkspacePlaceholder />), outlinesAfterMs)
  const show = (screen: ReactNode) => {
    clearTimeout(outlines)
    root.render(screen)
  }

  try {
    if (!keepsSiteData()) {
      await i18nReady
      throw new Error(i18n.t('startup.noSiteData'))
    }
    // Without its bridge the page would take itself for one without a host, and show none of the user's files.
    if (document.querySelector('script[src="/bridge.js"]') && !window.desktopApi) {
      void loadAgainWhenReachable()
      throw new Error('The page could not reach the program behind it.')
    }
    hasLoaded()
    void i18nReady.then(translateLateNotice)
    receiveQuestions()
    tellWhenLineIsDown()
    typeTogetherInFields()
    // The window itself reaches nobody but us.
    if (window.protocolApi) fetchPicturesBy(fetchPicture)
    // A document, an export or any other download.
    window.shellApi?.onSaved(({ path }) => showSavedFile(path))
    returnToLastPlace()
    const firstPage = fetchFirstPage()
    if (!(await isOnlyPage(writeEverything))) {
      const { OtherPageNotice } = await import('./other-page-notice')
      await i18nReady
      show(<OtherPageNotice />)
      return
    }
    void bootstrapWorkspace()
    followDocuments()
    await Promise.all([i18nReady, variablesRead(), firstPage])
    show(
      // What fails outside of every page would else leave the window empty.
      <ChunkErrorBoundary scope="application">
        <AppRoot />
      </ChunkErrorBoundary>,
    )
    // Later, so that the code of the next page doesn't hold up the first.
    setTimeout(fetchNextPage, 1000)
    void fetchAllCode()
  } catch (error) {
    console.error('[korrindal-startup] boot failed', error)
    show(<StartupFailureScreen failure={error} />)
  }
}

/** A browser can be told to keep nothing of a page: then even to ask for its storage fails. */
function keepsSiteData(): boolean {
  try {
    return localStorage !== null && sessionStorage !== null
  } catch {
    return false
  }
}

/** What the page itself says when nothing comes; it has no other language until then. */
function translateLateNotice() {
  const [text, link] = document.querySelectorAll('#late > *')
  text?.replaceChildren(i18n.t('startup.late'))
  link?.replaceChildren(i18n.t('startup.openAgain'))
}

/** Settles also when the variables can't be read: the rest of the application works without them. */
async function variablesRead() {
  const { persist } = useVariablesStore
  if (!persist.hasHydrated()) await Promise.resolve(persist.rehydrate()).catch(() => {})
}
