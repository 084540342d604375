import type { Thing } from './things'

// How a followed request ends.

/** Thrown when the outcome of the request is known. */
export class End {
  /** `refused` says that an error was answered, for whatever reason. */
  constructor(
    readonly how: 'answered' | 'refused' | 'passed' | 'open',
    readonly status: string | undefined = undefined,
    /** What the followed function has returned. */
    readonly value: Thing | undefined = undefined,
  ) {}
}

/** An error that the followed code throws. */
export class Thrown {
  constructor(readonly error: Thing) {}
}
