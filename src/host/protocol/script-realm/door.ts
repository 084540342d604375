import type { Packed } from './packed'

/**
 * The one way between the realm of the scripts and Node: whoever asks names a question and gives a text, and gets a
 * text. No object ever passes.
 */
export type Door = (question: string, text: string) => string

/** The engine asks with it how the libraries were compiled, and the answer begins with it. No script hears of either. */
export const aboutLibraries = 'libraries '

/** What every answer begins with. A failure goes on as JSON of a `Failure`. */
export const answered = '='
export const failed = '!'

export interface Failure {
  name: string
  message: string
}

/**
 * The realm's half, in functions that are made inside. Node calls them itself where it would else call its own, whose
 * errors would be a way out: one thrown on a full stack, one for each `import()`.
 */
export interface Realm {
  /** Something has happened: a message has come, a timer has run out, an answer is there. */
  hear(event: string, text: string): void
  writeStack(global: unknown, error: unknown, frames: readonly unknown[]): string
  refuseImport(): Promise<never>
  noticeRejection(kind: number, promise: object, reason: unknown): void
  /** Tries the ways out that are known, once these functions are in their places; the question `leaks` tells of an open one. */
  tryWaysOut(): void
}

export interface DecoderOptions {
  fatal?: boolean
  ignoreBOM?: boolean
}

/** A part of a URL, as its class names it. */
export const urlParts = [
  'href',
  'protocol',
  'username',
  'password',
  'host',
  'hostname',
  'port',
  'pathname',
  'search',
  'hash',
] as const
export type UrlPart = (typeof urlParts)[number]
export type UrlText = Record<UrlPart | 'origin', string>

export const cryptoMethods = [
  'decrypt',
  'deriveBits',
  'deriveKey',
  'digest',
  'encrypt',
  'exportKey',
  'generateKey',
  'importKey',
  'sign',
  'unwrapKey',
  'verify',
  'wrapKey',
]

export interface CryptoQuestion {
  id: number
  method: string
  args: Packed[]
}

export type CryptoAnswer = { id: number; value: Packed } | { id: number; failure: Failure }
