/*
 * Builds the frame of the whole app: hooks that write theme, language and way of navigation on the
 * document's element, then the router, the providers inside it, and the pages. What stands beside
 * the routes stays mounted when the page changes. The part of the address after the hash picks the
 * page. The workspace paths share one parent route, and an address that matches no route is
 * replaced by the start page, so that going back doesn't lead to it again.
 */
import { HashRouter, Navigate, Route, Routes } from 'react-router'
import { ConnectModelDialog } from '../ai/connect-model-dialog'
import { GlobalImportDropzone } from '../documents/import/global-import-dropzone'
import { ImportDialogHost } from '../documents/import/import-dialog-host'
import { NewApiDialog } from '../documents/new-api-dialog'
import { RouterAccess } from '../platform/navigation'
import { ShortcutProvider } from '../platform/shortcuts/shortcut-provider'
import { ChunkErrorBoundary } from '../ui-kit/chunk-error-boundary'
import { ErrorToaster } from '../ui-kit/error-toaster'
import { KitProvider } from '../ui-kit/kit-provider'
import { WorkspacePlaceholder } from '../ui-kit/placeholders'
import { Tips } from '../ui-kit/tips'
import { AddressToOpen } from './address-to-open'
import { useFocusNavigation, useLanguageAttributes, useThemeAttribute } from './document-attributes'
import { HostQuestions } from './host-questions/host-questions'
import { RememberPlace } from './last-place'
import { NewRequestShortcut } from './new-request-shortcut'
import { QualityPage, WorkspacePage, workspacePaths } from './pages'
import { SettingsDialogHost } from './settings/settings-dialog-host'
import { StartPage } from './start/start-page'
import { TextMenu } from './text-menu'

export function AppRoot() {
  // These three are called in the component that renders the router, hence outside its context: a
  // hook that needs the router would throw here.
  useThemeAttribute()
  useLanguageAttributes()
  useFocusNavigation()
  // The error boundary takes in the routes alone, so an error that it catches in a page leaves the
  // dialogs beside it mounted.
  return (
    <HashRouter>
      <RouterAccess />
      <KitProvider>
        <ErrorToaster />
        <Tips />
        <ShortcutProvider>
          <HostQuestions />
          <AddressToOpen />
          <SettingsDialogHost />
          <ImportDialogHost />
          <GlobalImportDropzone />
          <NewApiDialog />
          <ConnectModelDialog />
          <NewRequestShortcut />
          <RememberPlace />
          <TextMenu />
          <ChunkErrorBoundary scope="workspace" loading={<WorkspacePlaceholder />}>
            <Routes>
              <Route path="/" element={<StartPage />} />
              <Route path="/quality" element={<QualityPage />} />
              {/* One page for all of these: it stays as it is when the tool changes. */}
              <Route element={<WorkspacePage />}>
                {workspacePaths.map((path) => (
                  <Route key={path} path={path} element={null} />
                ))}
              </Route>
              <Route path="*" element={<Navigate to="/" replace />} />
            </Routes>
          </ChunkErrorBoundary>
        </ShortcutProvider>
      </KitProvider>
    </HashRouter>
  )
}
