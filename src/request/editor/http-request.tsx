/*
 * Lays the editors of one request out in tabs and marks each tab with a count, a warning or a dot.
 * Values and callbacks come in as props and go straight on to the panes; the component's own state
 * covers just the chosen tab, the tabs already seen and the focus target last followed. Problems
 * with parameters and body come from asynchronous hooks and are sorted onto tabs by parameter
 * location. A new focus target first picks a tab during rendering, and an effect then moves the
 * focus once that pane is on the page.
 */
import { type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { classNames } from '../../ui-kit/class-names'
import { TriangleAlert } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { ScrollStrip } from '../../ui-kit/scroll-strip'
import { StripTab } from '../../ui-kit/strip-tab'
import type { DocumentedSignIn } from '../auth-panel/auth-kind-rail'
import { AuthPanel } from '../auth-panel/auth-panel'
import { noBody } from '../body/body-formats'
import { type BodyChoice, MultiBody } from '../body/multi-body'
import { MessageActionsContext } from '../messages/message-actions-context'
import type { AuthConfig } from '../model/auth/auth-config'
import { hasScripts } from '../model/has-scripts'
import type { ParameterIssue } from '../model/parameter-issues'
import { firstRequestTab, type RequestTab, requestTabKey, requestTabs } from '../model/request-tabs'
import { RunnerDefaults, type RunnerSettings } from '../model/runner-settings'
import { type ParameterValues, parameterKeys, type SavedDebugRequest } from '../model/saved-debug-request'
import { isSent, lacksValue } from '../model/sent-parameter'
import { ScriptEditor } from '../scripts/script-editor'
import { SettingFocusContext, type SettingPlace } from '../setting-focus'
import { RequestSettings } from '../settings/request-settings'
import { TransportSections } from '../settings/transport-sections'
import { LacksValueContext } from '../submit-request'
import './http-request.css'
import { JsonBody } from './json-body'
import { locationsOf, ParameterPane } from './parameter-pane'
import { useBodyProblems, useParameterIssues } from './use-problems'

export interface HttpRequestProps {
  protocol?: Protocol
  /** What the request really travels over, when that is another one. */
  transportProtocol?: Protocol
  /** The request goes to a program on this machine. */
  localProcess?: boolean
  /**
   * Lets path parameters be checked against the placeholders of the address. Left out, that check
   * is skipped.
   */
  url?: string
  /** The environment whose variables the fields offer. */
  serverId?: string
  /** The root of references. */
  document?: OpenApiDocument
  readOnly?: boolean

  parameters?: readonly Parameter[]
  /** Names in the address that its specification lacks. */
  unknownQuery?: readonly string[]
  /**
   * Gets the whole new list with the parameters of every location, not just those of the tab that
   * was edited.
   */
  onParametersChange?: (parameters: Parameter[]) => void
  /**
   * Keyed as parameterKeys names the parameters. A parameter without an entry counts as untouched.
   */
  values?: ParameterValues
  onValuesChange?: (values: ParameterValues) => void
  body?: string
  /** Names the request, for the history of its body. */
  historyId?: string
  contentType?: string
  /**
   * Text and content type travel in one call, so the owner can store them together.
   */
  onBodyChange?: (body: string, contentType: string) => void
  bodyChoice?: BodyChoice
  scripts?: SavedDebugRequest['scripts']
  onScriptsChange?: (scripts: SavedDebugRequest['scripts']) => void
  auth?: AuthConfig
  onAuthChange?: (auth: AuthConfig) => void
  documentedSignIn?: DocumentedSignIn
  settings?: RunnerSettings
  onSettingsChange?: (settings: RunnerSettings) => void

  /** Asks for a credential that is missing, while the tab that asks for it as well is not in front. */
  signIn?: ReactNode
  /** What only this protocol has: on a tab of its own, in place of the body, below messages, and among settings. */
  protocolPanel?: ReactNode
  /**
   * Takes precedence over the built-in body editors, and also switches off the check of the body
   * text.
   */
  bodyPanel?: ReactNode
  messageActions?: ReactNode
  settingsPanel?: ReactNode
  className?: string
}

/** Places that are no settings. */
const tabOf: Partial<Record<SettingPlace, RequestTab>> = { auth: 'Auth', scripts: 'Scripts' }

const ignore = () => {}
const noScripts = { before: '', after: '' }
/**
 * Defaults live outside the component to keep one identity. A fresh array or object per render
 * would restart the parameter check, whose effect depends on parameters and values.
 */
const noParameters: readonly Parameter[] = []
const noValues: ParameterValues = {}
const noChoice: BodyChoice = { documented: [], typed: [], choose: ignore, chooseFile: ignore }
const withoutAuth: AuthConfig = { type: 'none' }

/** All editors of one request, in tabs. The owner holds every value. */
export function HttpRequest({
  protocol = 'http',
  transportProtocol,
  localProcess = false,
  url,
  serverId = '',
  document,
  historyId,
  readOnly = false,
  parameters = noParameters,
  unknownQuery = [],
  onParametersChange = ignore,
  values = noValues,
  onValuesChange = ignore,
  body = '',
  contentType = 'application/json',
  onBodyChange = ignore,
  bodyChoice = noChoice,
  scripts = noScripts,
  onScriptsChange = ignore,
  auth = withoutAuth,
  onAuthChange = ignore,
  documentedSignIn,
  settings = RunnerDefaults,
  onSettingsChange = ignore,
  signIn,
  protocolPanel,
  bodyPanel,
  messageActions,
  settingsPanel,
  className,
}: HttpRequestProps) {
  const { t } = useTranslation()
  // Sign-in and settings go by what carries the request, while tab names and the body editor go by
  // the protocol itself.
  const transport = transportProtocol ?? protocol
  const scripted = hasScripts(scripts)
  const tabs = requestTabs({ protocol, transportProtocol, localProcess, hasScripts: scripted })
  // Decided once, when the component mounts: an HTTP request without parameters whose body is more
  // than blanks opens on Body. Parameters that arrive later do not move the user to another tab.
  const [chosen, setChosen] = useState<RequestTab>(() =>
    // What there is to fill in comes first.
    protocol === 'http' && parameters.length === 0 && body.trim() ? 'Body' : firstRequestTab(protocol),
  )
  // A chosen tab can drop out of the list, for instance when the protocol changes. The first tab
  // then stands in, but the choice is kept and returns to the front if its tab does. This relies
  // on a list that is not empty.
  const active = tabs.includes(chosen) ? chosen : tabs[0]!
  /** Panes stay once they were seen: a code editor keeps its undo history, a table its place. */
  const [seen, setSeen] = useState<ReadonlySet<RequestTab>>(new Set([active]))
  // Setting state while rendering makes React render again at once. The test ends that loop,
  // because the second pass finds the tab in the set.
  if (!seen.has(active)) setSeen(new Set([...seen, active]))

  // Runs parallel to the parameters: keys[i] belongs to parameters[i]. Look-ups below go both ways
  // and need that order.
  const keys = parameterKeys(parameters)
  // True when a parameter of the tab is required but not sent, or lacks a value. Tabs without an
  // entry in locationsOf, such as Body, are never incomplete here.
  const isIncomplete = (tab: RequestTab) =>
    parameters.some((parameter, place) => {
      const entry = values[keys[place]!]
      const isOff = parameter.required === true && !isSent(parameter, entry)
      return (
        locationsOf[tab]?.includes(parameter.in ?? '') && (isOff || lacksValue(parameter, entry, document))
      )
    })
  const issues = useShownIssues(useParameterIssues(parameters, values, document), parameters, values)
  // An empty text yields no problems, which fits when another panel edits the body or the protocol
  // has no Body tab.
  const bodyProblems = useBodyProblems(bodyPanel || !tabs.includes('Body') ? '' : body, contentType)
  // These names have no row that could carry a sign, so they count towards the Params tab as a
  // whole.
  const slips = unknownQuery.map((name) => `${name}: ${t('debug.diagnostic.unknown')}`)
  // Issues arrive later than the parameters they were found for, so a key may already be gone.
  // Then indexOf gives -1, the location becomes an empty string, and no tab claims the issue.
  const problemsOf = (tab: RequestTab) =>
    tab === 'Body'
      ? bodyProblems
      : [
          ...issues
            .filter(({ key }) => locationsOf[tab]?.includes(parameters[keys.indexOf(key)]?.in ?? ''))
            .map(({ line }) => line),
          ...(tab === 'Params' ? slips : []),
        ]
  const { target } = useContext(SettingFocusContext)
  // A target present at mount counts as followed, so it does not change the first tab. The effect
  // below still runs for it.
  const [followed, setFollowed] = useState(target)
  // Targets are compared by identity, so a new object for the same field is followed again.
  // Storing it first keeps the next render from repeating this branch.
  if (target !== followed) {
    setFollowed(target)
    // Goes to the first tab, in strip order, with an incomplete parameter, then to Body if that
    // has problems, and otherwise stays. With a cookie value missing and all headers filled in,
    // Cookies comes to the front.
    if (target?.field === 'value') {
      setChosen(tabs.find(isIncomplete) ?? (bodyProblems.length > 0 ? 'Body' : active))
    } else if (target) setChosen(tabOf[target.field] ?? 'Settings')
  }
  const whole = useRef<HTMLElement>(null)
  const settingsPane = useRef<HTMLDivElement>(null)
  // Depends on the target alone: were the active tab listed too, changing tabs by hand would pull
  // the focus back to an old target.
  useEffect(() => {
    const isValue = target?.field === 'value'
    // For sign-in and scripts, bringing the tab forward is all there is to do.
    if (!target || (active !== 'Settings' && !isValue)) return
    const frame = requestAnimationFrame(() => {
      if (!isValue) return focusSetting(settingsPane.current, target.field)
      // Panes seen earlier stay in the page while hidden, so the selector names the active one.
      // Otherwise it could find an invalid field that nobody can see.
      const field = `[data-pane="${active}"] [role="textbox"][aria-invalid="true"]`
      whole.current?.querySelector<HTMLElement>(field)?.focus()
    })
    // A newer target or unmounting drops a focus move that has not happened yet.
    return () => cancelAnimationFrame(frame)
  }, [target])

  const countOf = (tab: RequestTab) => {
    const locations: readonly string[] = locationsOf[tab] ?? []
    return parameters.filter((parameter) => locations.includes(parameter.in ?? '')).length
  }
  // Body needs a content type other than noBody, and text or a file with it: blanks under
  // application/json give no dot. Parameter tabs never get one, since they show a count.
  const isConfigured = (tab: RequestTab) =>
    (tab === 'Body' && contentType !== noBody && Boolean(contentType && (body.trim() || bodyChoice.file))) ||
    (tab === 'Scripts' && scripted) ||
    (tab === 'Auth' && auth.type !== 'none')

  // Functions rather than elements, so that a pane is built only for a tab that was seen. It also
  // lets them use parameterPane, which is declared further down but exists by the time they run.
  const panes: Record<RequestTab, () => ReactNode> = {
    Params: () => parameterPane('Params'),
    Headers: () => parameterPane('Headers'),
    Cookies: () => parameterPane('Cookies'),
    Protocol: () => protocolPanel,
    Body: () => (
      <MessageActionsContext value={messageActions}>
        {bodyPanel ||
          (protocol === 'a2a' ? (
            <JsonBody value={body} readOnly={readOnly} onChange={onBodyChange} />
          ) : (
            <MultiBody
              value={body}
              contentType={contentType}
              onChange={onBodyChange}
              choice={bodyChoice}
              historyId={historyId}
              readOnly={readOnly}
              serverId={serverId}
            />
          ))}
      </MessageActionsContext>
    ),
    Auth: () => (
      <AuthPanel
        value={auth}
        onChange={onAuthChange}
        serverId={serverId}
        protocol={transport}
        readOnly={readOnly}
        documented={documentedSignIn}
      />
    ),
    Scripts: () => (
      <>
        {protocol === 'graphql' && (
          <Notice variant="warning">{t('debug.errors.graphqlScriptsUnsupported')}</Notice>
        )}
        <ScriptEditor value={scripts} onChange={onScriptsChange} readOnly={readOnly} />
      </>
    ),
    // The ref bounds the search of focusSetting. Transport sections need the settings interface on
    // window and make no sense for a local process.
    Settings: () => (
      <div ref={settingsPane} className="kr-request-settings">
        <RequestSettings
          value={settings}
          onChange={onSettingsChange}
          protocol={transport}
          disabled={readOnly}
        />
        {settingsPanel}
        {!localProcess && window.appSettingsApi && <TransportSections />}
      </div>
    ),
  }
  // Each pane gets the full lists and picks its own part, because it has to hand back the full
  // list after a change.
  const parameterPane = (tab: 'Params' | 'Headers' | 'Cookies') => (
    <ParameterPane
      tab={tab}
      protocol={protocol}
      url={url}
      serverId={serverId}
      document={document}
      readOnly={readOnly}
      parameters={parameters}
      onParametersChange={onParametersChange}
      values={values}
      onValuesChange={onValuesChange}
      issues={issues}
      slips={tab === 'Params' ? slips : []}
    />
  )

  return (
    <section ref={whole} className={classNames('kr-request', className)}>
      <ScrollStrip
        role="tablist"
        label={t('debug.requestConfigAria')}
        activeKey={active}
        className="kr-request-tabs"
      >
        {tabs.map((tab) => {
          // A warning takes the place of the dot, so a tab never shows both. The lines also become
          // its title, which is left off when there are none.
          const problems = problemsOf(tab)
          return (
            <StripTab
              key={tab}
              isActive={tab === active}
              count={countOf(tab)}
              title={problems.join('\n') || undefined}
              onSelect={() => setChosen(tab)}
            >
              {t(requestTabKey(tab, protocol))}
              {problems.length > 0 ? (
                <TriangleAlert className="kr-request-problem" aria-hidden="true" />
              ) : (
                isConfigured(tab) && (
                  <span role="img" className="kr-request-dot" aria-label={t('request.configured')} />
                )
              )}
            </StripTab>
          )
        })}
      </ScrollStrip>
      {active !== 'Auth' && signIn}
      {tabs
        .filter((tab) => seen.has(tab))
        .map((tab) => (
          <div
            key={tab}
            role="tabpanel"
            className="kr-request-pane"
            data-pane={tab}
            aria-label={t(requestTabKey(tab, protocol))}
            hidden={tab !== active}
          >
            {panes[tab]()}
          </div>
        ))}
    </section>
  )
}

/** Nobody is told that a value is missing before they have typed or sent anything. */
function useShownIssues(
  issues: readonly ParameterIssue[],
  parameters: readonly Parameter[],
  values: ParameterValues,
): readonly ParameterIssue[] {
  const wasHeld = useContext(LacksValueContext)
  return useMemo(() => {
    // Once this context is set, missing values are reported for untouched parameters too.
    if (wasHeld) return issues
    const keys = parameterKeys(parameters)
    // Untouched means no entry at all. A required id that was never typed into stays quiet; typed
    // and erased again, it has an entry with an empty value and its issue shows.
    const isUntouched = (key: string) =>
      values[key] === undefined && lacksValue(parameters[keys.indexOf(key)]!, undefined)
    // An issue whose key is no longer among the parameters passes through. The test has to come
    // first, as isUntouched would find no parameter for it.
    return issues.filter(({ key }) => !keys.includes(key) || !isUntouched(key))
  }, [issues, parameters, values, wasHeld])
}

/** Shows the control that stands for a setting, and goes there. */
function focusSetting(pane: HTMLElement | null, field: string): void {
  // Without a pane or a matching element, every step below does nothing.
  const place = pane?.querySelector<HTMLElement>(`[data-request-setting="${field}"]`)
  const controls = 'input:not([hidden], :disabled), button:enabled, select:enabled'
  // The marked element may be the control itself or a wrapper around it. In a wrapper, the first
  // control that is neither hidden nor disabled is taken.
  const control = place?.matches('input, button, select')
    ? place
    : place?.querySelector<HTMLElement>(controls)
  place?.scrollIntoView({ block: 'center' })
  // The element was just scrolled to the middle; a plain focus call could scroll again and undo
  // that.
  control?.focus({ preventScroll: true })
  // What is typed next takes its place.
  if (control instanceof HTMLInputElement) control.select()
}
