/*
 * Mounts the request editor with its schema provider and an empty response, and plays the owner
 * that holds all their state. Edits come back through callbacks as small patches that are merged
 * into one `request` object, while sign-in details and messages have states of their own. The
 * schema source is derived from the same states, so a new body type or message reaches the editor
 * and the provider in the same render. `protocol` decides whether message bodies and a send button
 * appear.
 */
import { useContext, useMemo, useState } from 'react'
import { Button } from '../../ui-kit/button'
import { HttpRequest } from '../editor/http-request'
import { DebugSchemaProvider } from '../editor-schemas/debug-schema-context'
import { MessageBodies } from '../messages/message-bodies'
import type { AuthConfig } from '../model/auth/auth-config'
import { bodyFileOf, withBodyFile, withBodyType } from '../model/body-formats'
import type { MessageGroup } from '../model/message-group'
import { RunnerDefaults } from '../model/runner-settings'
import type { SavedDebugRequest } from '../model/saved-debug-request'
import type { DebugSchemaSource } from '../model/schemas/debug-schemas'
import { NoResponse } from '../no-response'
import { RequestResponse } from '../request-response'
import { SettingFocusContext } from '../setting-focus'
import { useOwned } from './owned'
import { petRequest, petStore } from './samples'

/** All editors of a request at once, with an owner as the debugger will be one. */
export function WholeRequest({ protocol = 'http' }: { protocol?: 'http' | 'websocket' | 'grpc' }) {
  // Only the request is published on `globalThis.owned`; the three states below stay private to
  // this component.
  const [request, setRequest] = useOwned(petRequest)
  const [auth, setAuth] = useState<AuthConfig>({ type: 'none' })
  // Feeds both the message list and the schema source, so adding or editing a message also
  // rebuilds the source.
  const [messages, setMessages] = useState<MessageGroup[]>([])
  const [selected, setSelected] = useState('')
  // Both come from a module constant and keep their identity, which lets them stand in the
  // dependency list below without ever triggering it.
  const { document, operation } = petStore
  // Keeps one source object until a dependency changes. Typing in the body alters `request.body`
  // but not `request.bodyType`, so the provider gets the same source for each keystroke. A field
  // added to the source from state has to join the dependency list, or it would go stale.
  const source = useMemo<DebugSchemaSource>(
    () => ({
      protocol,
      document,
      operation,
      protocolConfig: {},
      messageGroups: messages,
      selectedMessage: selected,
      bodyType: request.bodyType,
      body: '',
      discovery: null,
    }),
    [protocol, document, operation, messages, selected, request.bodyType],
  )
  // The updater form merges into the newest request, so two patches in one event both survive: `{
  // parameters }` followed by `{ values }` keeps both. Spreading `request` from the render instead
  // would lose the first. The merge is shallow, so a patch must bring its field whole.
  const change = (patch: Partial<SavedDebugRequest>) => setRequest((now) => ({ ...now, ...patch }))
  return (
    <DebugSchemaProvider source={source}>
      <RequestResponse
        request={
          <HttpRequest
            protocol={protocol}
            url={request.url}
            document={document}
            parameters={request.parameters}
            onParametersChange={(parameters) => change({ parameters })}
            values={request.values}
            onValuesChange={(values) => change({ values })}
            body={request.body}
            contentType={request.bodyType}
            onBodyChange={(body, bodyType) => change({ body, bodyType })}
            bodyChoice={{
              documented: [],
              typed: Object.keys(request.otherBodies ?? {}),
              // Works out the patch inside the updater, because the result depends on the request
              // as it is at that moment and not as it was last drawn.
              choose: (type) => setRequest((now) => ({ ...now, ...withBodyType(now, type, () => '') })),
              file: bodyFileOf(request),
              // Uses the updater form for the same reason; fields that `withBodyFile` doesn't
              // return stay as they are.
              chooseFile: (file, type) => setRequest((now) => ({ ...now, ...withBodyFile(now, file, type) })),
            }}
            scripts={request.scripts}
            onScriptsChange={(scripts) => change({ scripts })}
            auth={auth}
            onAuthChange={setAuth}
            settings={{ ...RunnerDefaults, ...request.settings }}
            onSettingsChange={(settings) => change({ settings })}
            protocolPanel={protocol === 'grpc' && <p className="preview-pane">Methods</p>}
            bodyPanel={
              protocol !== 'http' && (
                <MessageBodies
                  messages={messages}
                  selected={selected}
                  onSelect={setSelected}
                  onChange={setMessages}
                  fixedType={protocol === 'grpc' ? 'json' : undefined}
                />
              )
            }
            messageActions={protocol !== 'http' && <Button variant="primary">Send message</Button>}
          />
        }
        response={
          <>
            <Blame />
            <NoResponse requestType={protocol} />
          </>
        }
      />
    </DebugSchemaProvider>
  )
}

/**
 * A component of its own because `useContext` looks upwards from where it is rendered. Here that
 * is inside the response pane; called in `WholeRequest`, the hook would miss any provider further
 * down the tree.
 */
function Blame() {
  const { open } = useContext(SettingFocusContext)
  return (
    <Button variant="ghost" size="xs" onClick={() => open('timeoutMs')}>
      Open the time-out
    </Button>
  )
}
