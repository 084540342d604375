// What the realm of the scripts holds beside the language itself: made in there, of texts that the door gives.
import structuredClone from '@ungap/structured-clone'
import * as streams from 'web-streams-polyfill'
import type { Door, Realm } from '../door'
import { connect } from './ask'
import * as blob from './blob'
import { noticeRejection, refuseImport, writeStack } from './callbacks'
import { Crypto, CryptoKey, hearCrypto, SubtleCrypto } from './crypto'
import { DOMException } from './dom-exception'
import * as events from './events'
import { connectLibraries } from './libraries'
import * as packing from './streams'
import * as text from './text'
import { hearTime, timers } from './timers'
import * as url from './url'
import { tryWaysOut } from './ways-out'

/**
 * Each key becomes a global of that name. The modules are spread whole, so whatever one of them
 * exports is seen by every script.
 */
const ours = {
  ...text,
  ...url,
  ...events,
  ...blob,
  ...streams,
  ...packing,
  ...timers,
  DOMException,
  Crypto,
  CryptoKey,
  SubtleCrypto,
  crypto: new Crypto(),
  // Only the value is passed on; a second argument has no effect.
  structuredClone: (value: unknown) => structuredClone(value),
}

/** Called once, before any script. */
export function open(door: Door): Realm {
  // Before this, `ask` has no door to go through, so no module may ask anything while it is
  // loading.
  connect(door)
  for (const [name, value] of Object.entries(ours)) {
    // Defined rather than assigned: a new name isn't enumerable, yet scripts can still replace it.
    Object.defineProperty(globalThis, name, { value, writable: true, configurable: true })
    const { prototype } = value as { prototype?: object }
    // Functions without a prototype and the `crypto` object are passed over. The tag must be the
    // prototype's own, or `File` would go by the one it inherits from `Blob`.
    if (prototype && !Object.hasOwn(prototype, Symbol.toStringTag))
      Object.defineProperty(prototype, Symbol.toStringTag, { value: name, configurable: true })
  }
  // These call functions of Node's, or lead to them.
  for (const name of ['console', 'WebAssembly', 'FinalizationRegistry', 'WeakRef'])
    Reflect.deleteProperty(globalThis, name)
  const hearMessage = connectLibraries()
  const listeners: Record<string, (text: string) => void> = {
    message: hearMessage,
    time: hearTime,
    crypto: hearCrypto,
  }
  return {
    // The text means something different for each event: a message for the libraries, the id of a
    // timer, or JSON with the answer to a crypto call.
    hear: (event, text) => listeners[event]!(text),
    writeStack,
    refuseImport,
    noticeRejection,
    tryWaysOut,
  }
}
