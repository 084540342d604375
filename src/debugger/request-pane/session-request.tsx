/*
 * Binds the store of a session to the request editors, with the bars for certificates, named
 * requests and sign-in around them. Values flow down from the store, and edits return through its
 * setters or `setState`. A change of parameters writes them together with the pruned values in one
 * step, so no subscriber sees new parameters beside values that were not pruned for them.
 */
import { useShallow } from 'zustand/react/shallow'
import { HttpRequest, type HttpRequestProps } from '../../request/editor/http-request'
import { documentedAuth } from '../../request/model/auth/documented-auth'
import { pruneParameterValues } from '../../request/model/sending/request-values'
import { unknownQueryNames } from '../../request/model/unknown-query'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { bodyHistoryOf } from '../session/session-registry'
import { isQuickSession } from '../session/session-target'
import { CertificateBar } from './certificate-bar'
import { NamedRequestsBar } from './named-requests-bar'
import './session-request.css'
import { SignInBar } from './sign-in-bar'
import { useBodyChoice } from './use-body-choice'

/**
 * The caller supplies these panels. They are spread after the values from the store.
 */
export interface SessionRequestProps
  extends Pick<
    HttpRequestProps,
    | 'url'
    | 'transportProtocol'
    | 'localProcess'
    | 'protocolPanel'
    | 'bodyPanel'
    | 'messageActions'
    | 'settingsPanel'
  > {
  session: Pick<
    DebugSession,
    | 'key'
    | 'store'
    | 'parsed'
    | 'baseUrl'
    | 'protocol'
    | 'variableHome'
    | 'namedRequests'
    | 'choose'
    | 'takeBack'
    | 'followSignIn'
  >
}

/** The editors of an open request, for every protocol; what only one of them has comes as a panel. */
export function SessionRequest({ session, ...panels }: SessionRequestProps) {
  const { store, parsed, protocol } = session
  // The selector builds a new object at each call. `useShallow` compares it field by field, so a
  // change to other state, such as a new result, does not redraw the editors. Without it each
  // result would count as changed.
  const request = useDebugSessionStore(
    store,
    useShallow((state) => ({
      serverId: session.variableHome(),
      parameters: state.parameters,
      values: state.values,
      onValuesChange: state.setValues,
      body: state.body,
      contentType: state.bodyType,
      scripts: state.scripts,
      onScriptsChange: state.setScripts,
      auth: state.auth,
      onAuthChange: state.setAuth,
      settings: state.settings,
      onSettingsChange: state.setSettings,
    })),
  )
  // Query names are checked against the document only for HTTP and outside quick sessions.
  // Otherwise the list of unknown names is empty.
  const isDescribed = protocol === 'http' && !isQuickSession(session.key)
  const unknownQuery = useDebugSessionStore(
    store,
    useShallow(({ url, parameters }) => (isDescribed ? unknownQueryNames(url, parameters, parsed.doc) : [])),
  )
  const bodyChoice = useBodyChoice(session)
  // For a quick session this is not passed on, so the editors get no documented sign-in to follow.
  const signIn = documentedAuth(parsed.doc, parsed.op)
  return (
    <div className="kr-session-request">
      <CertificateBar session={session} />
      <NamedRequestsBar session={session} />
      <HttpRequest
        {...request}
        {...panels}
        signIn={<SignInBar session={session} />}
        protocol={protocol}
        document={parsed.doc}
        unknownQuery={unknownQuery}
        documentedSignIn={
          signIn && !isQuickSession(session.key)
            ? { type: signIn.auth.type, follow: session.followSignIn }
            : undefined
        }
        historyId={bodyHistoryOf(session.key)}
        onParametersChange={(parameters) =>
          store.setState(({ values }) => ({ parameters, values: pruneParameterValues(values, parameters) }))
        }
        bodyChoice={bodyChoice}
        onBodyChange={(body, bodyType) => store.setState({ body, bodyType })}
      />
    </div>
  )
}
