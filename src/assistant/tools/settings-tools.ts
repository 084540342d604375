/*
 * Lets a model read the application's settings and change them once the user agrees. One table,
 * settingArguments, yields both the hints and the schemas, so the two name the same settings. A
 * change goes through check, which builds the patch just so that bad arguments throw, then through
 * describe, which words the question for the user, and last through run, which builds the patch
 * again and hands it to settingsService.
 */
import { sameValue } from '../../openapi/text/same-value'
import { settingsService } from '../../platform/settings/settings-service'
import {
  type AssistantTool,
  attempt,
  changedSince,
  emptyToolParameters,
  parametersOf,
  toolText,
} from './assistant-tool'
import {
  buildSettingsPatch,
  describeSettings,
  describeSettingsNow,
  patchOf,
  settingArguments,
  settingsNow,
} from './setting-arguments'

const settings = Object.entries(settingArguments)
const schemas = Object.fromEntries(settings.map(([name, { schema }]) => [name, schema]))

/**
 * An empty description falls back to the general label, so neither the card nor the answer is left
 * without words.
 */
const detailOf = (args: Parameters<typeof describeSettings>[0]): string =>
  describeSettings(args) || toolText('host.updateSettings')

export const settingsTools: AssistantTool[] = [
  {
    id: 'app.getSettings',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Reads the current settings of the application and its requests: interface language, time-out, SSL, redirect and cookie flags, HTTP version, proxy, and the TLS, CA and client certificates. Proxy passwords and the passphrases of certificates are hidden; only flags tell that they are there. Use it when the user wants to see the settings, or asks what language, proxy, time-out, SSL, redirect, cookie or certificate options are in force.',
    run() {
      const open = settingsService.getPublicSettings()
      // A limit of 0 means that there is none: 0 is told as "unlimited", 5000 as "5000 ms". The
      // number itself stays in the output as requestTimeoutMs.
      const { requestTimeoutMs: limit } = open
      const output = { ...open, requestTimeout: limit === 0 ? 'unlimited' : `${limit} ms` }
      return { ok: true, label: toolText('host.readSettings'), output }
    },
  },
  {
    id: 'app.updateSettings',
    risk: 'write',
    argsHint: `{ ${settings.map(([name, { hint }]) => `${name}?: ${hint}`).join(', ')} }`,
    parameters: {
      ...parametersOf(schemas),
      description:
        'A partial patch: only what is to change, at least one setting. The proxy password and the passphrases of certificates can be written and are never read back.',
    },
    description:
      "Changes settings: the language ('auto' or '' to follow the system, or one of the listed codes), time-out, strictSSL, followRedirects, maxRedirects, protocolVersion, disableCookies, the proxy (mode, URL, user name, password, bypass), a CA of the user's own and client certificates (mTLS) by host. The proxy password and passphrases can be written, an empty text clearing them, and are never read back. For wishes about the application that have nothing to do with API design: another interface language, a proxy, ignoring certificate errors, redirects, cookies, the HTTP version, the time-out, certificates. Handle them with this tool and do not ask for an API need.",
    check: buildSettingsPatch,
    // The harness compares this whole question with a fresh one when the user agrees. With about
    // in it, a setting that changed in between can make the two differ even where the words on the
    // card would not.
    describe(args) {
      const before = describeSettingsNow(args)
      return {
        title: toolText('host.updateSettingsTitle'),
        detail: detailOf(args),
        ...(before && { before }),
        about: settingsNow(args),
      }
    },
    run: (args) =>
      attempt(toolText('host.updateSettings'), async (canUndo) => {
        // What was there before the change tells what it was.
        const changes = detailOf(args)
        // This has to be read before the update, since it is what undo writes back.
        const before = settingsNow(args)
        await settingsService.updateSettings(buildSettingsPatch(args))
        const after = settingsNow(args)
        // Undo compares with what stood right after the update, not with the arguments. If the
        // values differ by then, it throws rather than overwrite a later change.
        canUndo(async () => {
          if (!sameValue(settingsNow(args), after)) throw changedSince()
          await settingsService.updateSettings(patchOf(before))
        })
        return { applied: true, changes }
      }),
  },
]
