// The process in which scripts run, as far as it is Node: it makes a realm for them in which nothing of its own
// appears, and answers what that asks through the door. Code from strings is forbidden out here (see
// engine/script-process.ts), so that even a function of ours would be worth nothing in there.
import { readFileSync } from 'node:fs'
import { constants, createContext, Script } from 'node:vm'
import { internalBinding } from 'internal/test/binding'
import { answerCrypto } from './answer-crypto'
import { answers } from './answers'
import { aboutLibraries, answered, type Door, failed, type Realm } from './door'
import { unfolded } from './unfold'

/** No foreign object is touched out here: reading an error's stack alone would hand ours to its realm. */
process._fatalException = () => process.reallyExit(1)
process.once('disconnect', () => process.reallyExit(0))

// Older versions of Node don't know it, and make a global object that leads back to ours.
if (!constants.DONT_CONTEXTIFY) throw new Error('This version of Node.js can’t keep scripts apart.')
const context = createContext(constants.DONT_CONTEXTIFY, { codeGeneration: { strings: true, wasm: false } })

const timers = new Map<string, NodeJS.Timeout>()

const door: Door = (question, text) => {
  try {
    switch (question) {
      case 'send': {
        const end = text.indexOf(' ') + 1
        process.send!(text.slice(0, end) + unfolded(text.slice(end)))
        return answered
      }
      case 'wait': {
        const [id, ms] = text.split(' ') as [string, string]
        timers.set(
          id,
          setTimeout(() => {
            timers.delete(id)
            tell('time', id)
          }, Number(ms)),
        )
        return answered
      }
      case 'forget':
        clearTimeout(timers.get(text))
        timers.delete(text)
        return answered
      case 'soon':
        setImmediate(() => tell('time', text))
        return answered
      case 'leaks':
        return process.reallyExit(1)
      case 'load':
        libraries.runInContext(context)
        return answered
      case 'crypto':
        void answerCrypto(text).then((answer) => tell('crypto', answer))
        return answered
      default:
        return answered + answers.get(question)!(text)
    }
  } catch (error) {
    const { name, message } = error as Error
    return failed + JSON.stringify({ name, message })
  }
}

/** What goes wrong in there stays in there. */
const tell: Realm['hear'] = (event, text) => {
  try {
    realm.hear(event, text)
  } catch {}
}

// All parts come in one, after the lengths of the first two.
const given = readFileSync(0)
const start = given.indexOf('\n') + 1
const [insideLength, compiledLength] = given.toString('latin1', 0, start).split(' ').map(Number) as [
  number,
  number,
]
const end = start + insideLength
const inside = given.toString('utf8', start, end)
const compiled = given.subarray(end, end + compiledLength)
const libraries = new Script(given.toString('utf8', end + compiledLength), {
  ...(compiledLength > 0 && { cachedData: compiled }),
})
const realm: Realm = new Script(`'use strict'; (() => { ${inside}; return korrindal.open })()`).runInContext(
  context,
)(door)
internalBinding('errors').setPrepareStackTraceCallback(realm.writeStack)
internalBinding('module_wrap').setImportModuleDynamicallyCallback(realm.refuseImport)
internalBinding('task_queue').setPromiseRejectCallback(realm.noticeRejection)

realm.tryWaysOut()

// The time zone is asked for now, as long as files can still be opened.
new Date().getTimezoneOffset()

process.on('message', (text: string) => {
  if (text !== aboutLibraries) return tell('message', text)
  process.send!(aboutLibraries + libraries.createCachedData().toString('base64'))
})
