import { format } from 'node:util'
import { printable } from '../base/printable'
import { withoutSecrets } from '../openapi/secrets/without-secrets'

/** What a program complains about is kept by whoever has started it: in a file, a journal, the log of a job. */
export function keepSecretsOutOfLog(): void {
  for (const level of ['error', 'warn'] as const) {
    const write = console[level].bind(console)
    console[level] = (...said: unknown[]) => write(printable(withoutSecrets(format(...said))))
  }
}
