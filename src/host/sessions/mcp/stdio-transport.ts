import type { ChildProcess } from 'node:child_process'
import { getDefaultEnvironment } from '@modelcontextprotocol/sdk/client/stdio.js'
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import spawn from 'cross-spawn'
import { holdLargeIntegers, releaseLargeIntegers } from '../../../base/large-integers'
import { endWithUs, killTree, localPrograms } from '../../local-programs'

interface LocalProgram {
  command: string
  args: string[]
  cwd: string
  env: Record<string, string>
  maxMessageSize?: number
}

/** How long a program may take to end by itself once its input has closed. */
const farewellMs = 1000
/** Of what a program says about its troubles, the end. */
const mostComplaints = 2000

/**
 * Talks to a program over its standard input and output. The protocol's own library ends only the program itself, and
 * leaves behind what that has started: with `npx` the server.
 */
export class StdioTransport implements Transport {
  onclose?: () => void
  onerror?: (error: Error) => void
  onmessage?: (message: JSONRPCMessage) => void
  #child?: ChildProcess
  #complaints = ''
  /** The beginning of a message. */
  #heard = ''

  constructor(private readonly program: LocalProgram) {}

  start(): Promise<void> {
    const { command, args, cwd, env, maxMessageSize } = this.program
    const child = spawn(command, args, {
      cwd,
      env: { ...getDefaultEnvironment(), ...env },
      stdio: 'pipe',
      shell: false,
      windowsHide: true,
      // A group of its own can be ended as a whole.
      detached: process.platform !== 'win32',
    })
    this.#child = child
    // A command that does not exist has no process.
    if (child.pid) {
      localPrograms.add(child)
      endWithUs(child)
    }
    child.stdout!.setEncoding('utf8').on('data', (text: string) => this.#receive(text, maxMessageSize))
    child.stderr!.on('data', (chunk: Buffer) => {
      this.#complaints = (this.#complaints + chunk).slice(-mostComplaints)
    })
    // A program that has ended takes nothing more; its end is told below.
    child.stdin!.on('error', () => {})
    return new Promise((resolve, reject) => {
      child.once('error', reject)
      child.once('spawn', resolve)
      child.once('close', () => {
        localPrograms.delete(child)
        this.onclose?.()
      })
    })
  }

  #receive(text: string, maxSize = Number.POSITIVE_INFINITY): void {
    const lines = (this.#heard + text).split('\n')
    this.#heard = lines.pop()!
    for (const line of lines) {
      try {
        this.onmessage?.(deserializeMessage(holdLargeIntegers(line)))
      } catch (error) {
        // A line that is no message: many programs greet on their output.
        this.onerror?.(error as Error)
      }
    }
    if (this.#heard.length <= maxSize) return
    this.#complaints = 'Maximum response size reached'
    void this.close()
  }

  get hasEnded(): boolean {
    return !this.#child || !localPrograms.has(this.#child)
  }

  /** Why the program has ended, as far as it told. */
  get lastWords(): string {
    const { exitCode, signalCode } = this.#child ?? {}
    const how = signalCode ?? (typeof exitCode === 'number' ? `code ${exitCode}` : '')
    return [`${this.program.command} has ended${how && ` (${how})`}.`, this.#complaints.trim()]
      .filter(Boolean)
      .join('\n')
  }

  send(message: JSONRPCMessage): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#child!.stdin!.write(releaseLargeIntegers(serializeMessage(message)), (error) => {
        if (!error) return resolve()
        // A program that takes nothing more is about to end, and says why.
        void this.#farewell().then(() => reject(error))
      })
    })
  }

  /** Closes the program's input, then asks it to end, then ends it. */
  async close(): Promise<void> {
    const child = this.#child
    if (!child || this.hasEnded) return
    child.stdin!.end()
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      await this.#farewell()
      killTree(child, signal)
    }
  }

  /** Settles once the program has ended, or has had its time to. */
  async #farewell(): Promise<void> {
    if (this.hasEnded) return
    await new Promise((resolve) => {
      this.#child!.once('close', resolve)
      setTimeout(resolve, farewellMs).unref()
    })
  }
}
