/*
 * Turns the outcome of an import into translated text. `importNotice` picks success, partial
 * failure or total failure from the outcome's lists, and words each failure through `failureText`.
 * Both work from their arguments alone, so the caller has to hand the notice on.
 */
import type { Translate } from '../../request/model/translate'
import type { ImportFailure, ImportOutcome } from './import-files'
import type { ImportNotice } from './import-notice-store'

/** What went wrong with one file. */
export function failureText({ code, reason, refusal }: ImportFailure, t: Translate): string {
  // Why a file doesn't open is a sentence by itself.
  if (code === 'open' && reason) return reason
  const text = t(`import.fail.${code}`)
  if (refusal) {
    const help = t(`import.refused.${refusal.kind}`, refusal.values)
    // A refusal's sentence replaces the general one. Only for `too_large` does it follow it, so
    // that both the fact and the limit are told.
    return code === 'too_large' ? `${text} ${help}` : help
  }
  return reason ? `${text}: ${reason}` : text
}

/** What the workspace says after an import; nothing when nothing was tried. */
export function importNotice(
  { imported, openedInPlace, environments, emptySecrets, hasScripts, failures, warnings }: ImportOutcome,
  t: Translate,
): ImportNotice | undefined {
  const [first] = failures
  const advice = [
    hasScripts ? t('import.scriptsStay') : [],
    emptySecrets.length > 0 ? t('import.emptySecrets', { names: emptySecrets.join(', ') }) : [],
  ].flat()
  // Empty lists leave their key out altogether, so a notice has `warnings`, `environments` or
  // `advice` only with something in it.
  const left = {
    ...(warnings.length > 0 && { warnings }),
    ...(environments.length > 0 && { environments }),
    ...(advice.length > 0 && { advice: advice.join(' ') }),
  }
  if (!first) {
    if (imported.length === 0) return undefined
    // With two imported and both opened in place, both names are listed; with one of the two in
    // place, only the count 2 is told.
    const text =
      openedInPlace === imported.length
        ? t('import.opened', { name: imported.join(', ') })
        : imported.length === 1
          ? t('import.imported', { name: imported[0] })
          : t('import.importedFiles', { count: imported.length })
    return { kind: 'success', text, ...left }
  }
  const problems = failures.map((failure) => `${failure.name}: ${failureText(failure, t)}`)
  // If nothing was imported, a single failure's reason is already in `text`, so `problems` is
  // added only from two failures on.
  return imported.length > 0
    ? {
        kind: 'error',
        text: t('import.partial', { ok: imported.length, failed: failures.length }),
        problems,
        ...left,
      }
    : {
        kind: 'error',
        text: t('import.allFailed', { count: failures.length, reason: failureText(first, t) }),
        ...(failures.length > 1 && { problems }),
      }
}
