/*
 * Sends the requests of one session and keeps its store in step with what becomes of them. The
 * closure holds the current run and, where one was opened, its connection; start replaces both,
 * and sendMessage and finishStream then work on that connection. What counts is the identity of
 * the run: start, use and finishStream remember the one they began with and write no outcome once
 * another has taken its place. Failures are caught here and turned into store state, with a
 * beginning of an answer kept in view where there is one.
 */
import { errorText } from '../../../base/error-text'
import { whileSending } from '../../../documents/credentials/credential-questions'
import { i18n } from '../../../locales/i18n'
import { secondsText } from '../../../locales/written'
import type { DebugResponse } from '../../../request/model/debug-response'
import {
  classifyRequestError,
  isHeldBack,
  type RequestErrorKind,
  requestError,
} from '../../../request/model/request-error'
import { encodeMessage } from '../../../request/model/sending/encode-message'
import { selectedMessageGroup } from '../../../request/model/sending/message-groups'
import { parseMessage } from '../../../request/model/sending/parse-message'
import { isA2aStreaming } from '../../../request/model/sending/prepare-a2a'
import {
  filledJson,
  filledMessage,
  isSessionProtocol,
  withGenerated,
} from '../../../request/model/sending/request-context'
import type { Runner } from '../debug-session'
import { createAwaitedReply } from './awaited-reply'
import type { Connection } from './connection'
import { reportRunError } from './console'
import { createEventQueue } from './event-queue'
import { type RequestSource, requestContext } from './request-context'
import { createRun, type Run } from './run'
import { startRequest } from './start-request'

/** Failures that leave the beginning of an answer. */
const cutBy: Partial<Record<RequestErrorKind, DebugResponse['cut']>> = {
  timeout: 'time',
  response_size: 'size',
  network_error: 'lost',
}

/**
 * Spread into the store by start and by clearMessages, so the list and the count of what it forgot
 * go back to empty together.
 */
const noMessages = { messages: [], forgottenMessages: 0 }
const noAnswer = { result: null, sent: null, scriptReport: null, consoleEntries: [] }

/** Sends the requests of one session, one at a time. Whatever an earlier one still answers is dropped. */
export function createRunner(source: RequestSource): Runner {
  const { documentId, store, protocol } = source
  const { t } = i18n
  const events = createEventQueue(store)
  const reply = createAwaitedReply(store)
  let run: Run | undefined
  let connection: Connection | undefined

  // The run is taken out before it is ended: end() aborts its signal and calls its closers, and
  // whatever fails because of that already finds isCurrent() false and stays silent.
  function reset() {
    const last = run
    run = undefined
    connection = undefined
    events.drop()
    reply.forget()
    last?.end()
  }

  // Resolves when the answer is complete, has failed or was dropped, or when a connection stands.
  // In the last case the run lives on, and reset ends it later.
  async function start(isAsItIs = false): Promise<void> {
    const state = store.getState()
    if (state.running || state.connected) return
    reset()
    const { timeoutMs, maxStreamMs } = state.settings
    const streams = protocol === 'sse' || (protocol === 'a2a' && isA2aStreaming(state))
    // A stream is measured by maxStreamMs, everything else by timeoutMs. With 0 createRun sets no
    // timer, and the run goes on until something ends it.
    const limitMs = streams ? maxStreamMs : timeoutMs
    const own = createRun(limitMs)
    const isCurrent = () => run === own
    run = own
    let goHome: (() => void) | undefined
    const wayHome = source.wayHome()
    const onSentHome = () => {
      goHome = wayHome
    }
    // A question about credentials lifts the limit, so the time somebody takes to answer it cannot
    // abort the request. What whileSending returns is called when the run ends.
    own.onEnd(whileSending({ documentId, onAsked: own.liftLimit, onSentHome: wayHome && onSentHome }))
    // This happens before the first wait, so a second start in the meantime is turned away by the
    // check of running above.
    store.setState({
      running: true,
      startedAt: Date.now(),
      lastCall: { requestMethod: state.requestMethod, url: state.url },
      state: 'Connecting',
      error: '',
      errorCode: null,
      isHeldBack: false,
      ...noMessages,
      // An answer stays in view until the next one takes its place; a list of events starts anew.
      ...((protocol === 'sse' || isSessionProtocol(protocol)) && noAnswer),
    })
    try {
      // Undefined comes back both for an answer that is complete and for a run that was overtaken,
      // which is why isCurrent() is asked before the result is used.
      const opened = await startRequest({ ...source, events, reply, run: own, isCurrent, isAsItIs })
      if (!isCurrent()) return
      connection = opened
      // Without a connection nothing is left to wait for: ending the run clears its timer and
      // closes what it opened.
      if (!opened) own.end()
    } catch (error) {
      if (!isCurrent()) return
      // Must be read before own.end(), which aborts the signal too. An error that says "timed out
      // after 30000 ms" counts as late even if the signal here was not aborted.
      const isLate = own.signal.aborted || /timed out after \d+ ms/.test(errorText(error))
      const code = classifyRequestError(error, isLate)
      // The credentials were not sent. Unless onSentHome has set goHome, the request just stays
      // stopped; otherwise the way home is taken and the request starts again. That start makes a
      // run of its own, so the finally block below leaves its running flag alone.
      if (code === 'credentials_kept') {
        stop()
        if (!goHome) return
        goHome()
        return await start(isAsItIs)
      }
      own.end()
      store.setState({ connected: false, state: code === 'timeout' ? 'Timed out' : 'Failed' })
      const cut = cutBy[code]
      // With a beginning in view, a timeout marks the answer as cut by 'time' and shows no error.
      // A kind that cutBy does not list, or an answer that never began, goes on to the message
      // below.
      if (own.hasBegun && cut) return cutAnswer(cut, own)
      // A stream that ran out of time after one incoming message took too long; with none it gave
      // no answer in time.
      const hasAnswered = streams && store.getState().messages.some(({ direction }) => direction === 'in')
      const message = isLate
        ? t(hasAnswered ? 'responseError.streamTooLong' : 'responseError.noAnswerInTime', {
            time: secondsText(limitMs),
          })
        : messageOf(error, code)
      store.setState({ isHeldBack: isHeldBack(error) })
      reportRunError(store, message, code, own.sent)
    } finally {
      // After a stop and a new start the flag belongs to the newer run, and an older one that
      // finishes late must not clear it.
      if (isCurrent()) store.setState({ running: false })
    }
  }

  function messageOf(error: unknown, code: string): string {
    if (code === 'timeout') return t('responseError.titleTimeout')
    if (code === 'redirect_limit') return t('responseError.redirectLimit')
    return errorText(error) || t('debug.errors.requestFailed')
  }

  /** What has come of an answer stays in view. */
  function cutAnswer(cut: DebugResponse['cut'], of?: Run) {
    // Where there is no result yet it stays null. stop passes no run, so sent and scriptReport
    // become null there.
    store.setState(({ result }) => ({
      result: result && { ...result, cut },
      sent: of?.sent ?? null,
      scriptReport: of?.report ?? null,
      warnings: [],
    }))
  }

  /** Uses the open connection; a failure of it is shown, and the connection stays. */
  async function use(work: (connection: Connection) => Promise<void>, problem: string) {
    const own = run
    store.setState({ sending: true, error: '', errorCode: null })
    try {
      // Thrown inside the try, so a missing connection is reported like a failed send. connected
      // is asked as well because finishStream sets it to false but leaves the variable filled.
      if (!connection || !store.getState().connected) {
        throw requestError('invalid_request', t('debug.errors.connectFirst'))
      }
      await work(connection)
    } catch (error) {
      if (run !== own) return
      // nextMessage may already have announced a reply to a message that then could not be sent.
      reply.forget()
      reportRunError(store, errorText(error) || problem, classifyRequestError(error))
    } finally {
      if (run === own) store.setState({ sending: false })
    }
  }

  /** The message that is selected or, where there are none, the body. */
  async function nextMessage(): Promise<unknown> {
    const context = await withGenerated(requestContext(source))
    const { request } = context
    if (protocol !== 'websocket') return parseMessage(filledJson(request.body, context), protocol, t)
    const group = selectedMessageGroup(request)
    if (!group) throw requestError('invalid_request', t('debug.errors.addMessageFirst'))
    const message = encodeMessage(group.type, filledMessage(group.body, context), t)
    // Comes after encoding, so a message that cannot be encoded awaits nothing, and before
    // sending, so even an immediate answer finds its group.
    reply.expect(group.id)
    return message
  }

  function stop() {
    const { running, messages } = store.getState()
    // Has to be read before reset, which takes the run away.
    const hasBegun = run?.hasBegun
    reset()
    if (hasBegun) cutAnswer('stop')
    store.setState({
      running: false,
      connected: false,
      sending: false,
      state: 'Stopped',
      // What is still in view then answered an earlier request.
      ...(running && !hasBegun && messages.length === 0 && noAnswer),
    })
  }

  return {
    start,
    stop,
    async sendMessage() {
      const { sending, awaitingMessage } = store.getState()
      if (sending || awaitingMessage) return
      // The message is built inside use, so a missing group or a body that cannot be encoded is
      // shown as an error too.
      await use(async ({ send }) => send(await nextMessage()), t('debug.errors.sendFailed'))
    },
    async finishStream() {
      const own = run
      if (!connection?.finish) return
      await use(async ({ finish }) => {
        try {
          await finish?.()
          if (run === own) store.setState({ state: 'Stream finished' })
        } finally {
          // Runs before the catch in use: a finish that fails still ends the run and the
          // connection, and its error is shown afterwards.
          if (run === own) {
            own?.end()
            store.setState({ connected: false })
          }
        }
      }, t('debug.errors.couldNotFinish'))
    },
    stopWaiting: reply.forget,
    clearMessages() {
      // Events still queued would otherwise be written into the list that was just emptied.
      events.drop()
      store.setState(noMessages)
    },
  }
}
