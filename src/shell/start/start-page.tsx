/*
 * Shows the start screen: ways to begin, and a list of recent projects and documents to continue
 * with. A click in that list goes through run(), which disables the list, awaits the action, and
 * then goes to the place it answers or shows its error. The stores report failure in their error
 * field, so each action reads it after its call and throws it for run() to catch. A project can
 * also lead on before its call has ended, as soon as its first changes are there.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Link, useNavigate } from 'react-router'
import { errorText } from '../../base/error-text'
import { FirstDocument } from '../../documents/import/first-document'
import { bootstrapWorkspace, useDocumentStore } from '../../documents/use-document-store'
import { isListed } from '../../documents/workspace-document'
import { said } from '../../locales/said'
import { DesktopTitleBar } from '../../platform/title-bar/desktop-title-bar'
import { showFirstChanges } from '../../review/project/review-project'
import { ScanPanel } from '../../review/project/scan-panel'
import { useQualityStore } from '../../review/quality-store'
import { readRecentProjects } from '../../review/recent-projects'
import { Button } from '../../ui-kit/button'
import { ArrowRight, FileText, Folder, MessagesSquare, ScanSearch } from '../../ui-kit/icons'
import { SkipLink } from '../../ui-kit/skip-link'
import { useArrival } from '../../ui-kit/use-arrival'
import { useIsMounted } from '../../ui-kit/use-is-mounted'
import { HomeSidebar } from '../../workspace/home-sidebar'
import { QualityPage } from '../pages'
import './start-page.css'

const shownDocuments = 5

export function StartPage() {
  const { t } = useTranslation()
  const navigate = useNavigate()
  // The function itself is passed, so the list is read once per mount and not at each render; what
  // changes in it later shows at the next visit.
  const [projects] = useState(readRecentProjects)
  const documents = useDocumentStore((state) => state.documents)
  const listed = documents.filter(isListed)
  const ready = useDocumentStore((state) => state.ready)
  const content = useArrival()
  const [busy, setBusy] = useState(false)
  const scanning = useQualityStore((state) => state.scanning)
  const [error, setError] = useState('')

  // void makes the effect return undefined; React would take a returned promise for a clean-up
  // function.
  useEffect(() => void bootstrapWorkspace(), [])
  /** A large project takes its time. Whoever has gone elsewhere meanwhile stays there. */
  const isHere = useIsMounted()
  // isHere is a ref and is read at the moment of the call, so it is also right after a long await,
  // when the values of the old render are not.
  const goTo = (place: string) => isHere.current && void navigate(place)

  /** One thing at a time; it answers the place to go to, or nothing when the user stays. */
  async function run(action: () => Promise<string | undefined>) {
    // Disables the buttons that start an action, which is what keeps a second one from beginning.
    setBusy(true)
    setError('')
    try {
      const place = await action()
      if (place) goTo(place)
    } catch (reason) {
      setError(errorText(reason))
    }
    // Reached after success and failure alike, since the catch above doesn't throw again.
    setBusy(false)
  }

  const chooseProject = (path?: string) =>
    run(async () => {
      // Fetches the code of the review page while the user is still choosing. A failure here must
      // not disturb the choice, so it is dropped.
      void QualityPage.fetch().catch(() => {})
      let isShown = false
      // Goes to the review with the first changes, without waiting for the rest. The callback uses
      // end, so it may run only after showFirstChanges has returned; an earlier call would meet a
      // constant that isn't set yet.
      const end = showFirstChanges(() => {
        end()
        isShown = true
        goTo('/quality')
      })
      const chosen = await useQualityStore.getState().choose(path)
      // Stops listening, so that a project opened later from elsewhere leads nobody away. After
      // the callback has run this is the second call of end.
      end()
      // Taken from the store now; the error in the component's state is a different one and
      // belongs to run().
      const { error } = useQualityStore.getState()
      if (error) throw new Error(error)
      // If the first changes come after 2 seconds and choose ends after 10, the user was led on at
      // 2 and nothing is left to do. Without early changes this is the step that leads on,
      // provided a project was chosen.
      return chosen && !isShown ? '/quality' : undefined
    })

  const openDocument = (id: string) =>
    run(async () => {
      await useDocumentStore.getState().select(id)
      // Read after select has settled, because a value from the render would still be the one
      // before the click.
      const { error, activeId } = useDocumentStore.getState()
      if (error) throw new Error(error)
      // Without an active document there is nothing to show in the workspace, so the user stays.
      return activeId ? '/spec' : undefined
    })

  return (
    <div className="kr-start">
      <SkipLink content={content} />
      <DesktopTitleBar title={t('start.home')} />
      <div className="kr-start-body">
        <HomeSidebar />
        <main ref={content} tabIndex={-1} aria-label={t('start.home')}>
          <p className="kr-start-eyebrow">KORRINDAL</p>
          <h1>{t('start.title')}</h1>
          <p className="kr-start-intro">{t('start.subtitle')}</p>
          <div className="kr-start-first">
            <FirstDocument />
          </div>
          <div className="kr-start-choices">
            <button type="button" disabled={busy || !ready} onClick={() => void navigate('/spec')}>
              <Choice
                icon={<MessagesSquare />}
                title={t('shell.sidebar.apiWorkspace')}
                hint={t('shell.sidebar.apiWorkspaceHint')}
              />
            </button>
            <Link to="/quality">
              <Choice icon={<ScanSearch />} title={t('quality.title')} hint={t('shell.tools.quality.hint')} />
            </Link>
          </div>
          <section>
            <header>
              <h2>{t('start.continue')}</h2>
              <Button size="xs" variant="ghost" disabled={busy} onClick={() => void chooseProject()}>
                {t('start.reviewProject')}
              </Button>
            </header>
            {scanning ? <ScanPanel /> : (busy || !ready) && <p role="status">{t('common.loading')}</p>}
            {error && (
              <p role="alert" className="kr-start-error">
                {said(error)}
              </p>
            )}
            {ready && projects.length + documents.length === 0 && (
              <p className="kr-start-empty">{t('start.empty')}</p>
            )}
            <ul>
              {projects.map(({ path }) => (
                <Recent
                  key={path}
                  icon={<Folder />}
                  title={`${path.slice(path.lastIndexOf('/') + 1)} · ${t('quality.title')}`}
                  place={path}
                  disabled={busy}
                  onClick={() => void chooseProject(path)}
                />
              ))}
              {listed.slice(0, shownDocuments).map(({ id, name, path }) => (
                <Recent
                  key={id}
                  icon={<FileText />}
                  title={name}
                  place={path ?? t('shell.footer.unsavedPath')}
                  disabled={busy}
                  onClick={() => void openDocument(id)}
                />
              ))}
            </ul>
          </section>
        </main>
      </div>
    </div>
  )
}

/**
 * Only the inside of a choice: the caller wraps it in a button, which can be disabled, or in a
 * link.
 */
function Choice({ icon, title, hint }: { icon: ReactNode; title: string; hint: string }) {
  return (
    <>
      <span className="kr-start-icon">{icon}</span>
      <span className="kr-start-text">
        <strong>{title}</strong>
        <span>{hint}</span>
      </span>
      <ArrowRight className="kr-start-arrow kr-directional" />
    </>
  )
}

interface RecentProps {
  icon: ReactNode
  title: string
  /**
   * The path, or a note that the document isn't saved yet. It is set in a bdi, so a path keeps its
   * order in a right-to-left language.
   */
  place: string
  disabled: boolean
  onClick: () => void
}

function Recent({ icon, title, place, disabled, onClick }: RecentProps) {
  return (
    <li>
      <button type="button" disabled={disabled} onClick={onClick}>
        {icon}
        <span className="kr-start-text">
          <strong>{title}</strong>
          <bdi>{place}</bdi>
        </span>
        <ArrowRight className="kr-start-arrow kr-directional" />
      </button>
    </li>
  )
}
