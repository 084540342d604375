/*
 * Gives the assistant two ways to hand a web address to the user: as a card within the chat for
 * the product's own domain, and as a page in the system browser for the package registry. Both
 * judge an address by its parsed host, so a plain http address or one with a login in it fails
 * either test. The two sets do not overlap, because the browser tool refuses the product's own
 * links and names the card tool instead. Each tool is exported only when the site that it depends
 * on is configured.
 */
import { startOf } from '../../base/clipped'
import type { JsonObject } from '../../base/record'
import { officialSiteDomain, packageRegistryHost } from '../../base/web-addresses'
import { i18n } from '../../locales/i18n'
import {
  type AssistantTool,
  attempt,
  parametersOf,
  toolFailure,
  toolText,
  trimmedArgument,
} from './assistant-tool'

/** Where a safe address leads; nothing for one that may show a name and a password, or go unencrypted. */
function hostOf(url: string): string | undefined {
  const address = URL.canParse(url) ? new URL(url) : undefined
  const isSafe = address?.protocol === 'https:' && !address.username && !address.password
  return isSafe ? address.hostname : undefined
}

/**
 * The dots in front make whole labels match: with example.com as the domain, ".docs.example.com"
 * and ".example.com" end with ".example.com", but ".notexample.com" does not.
 */
const isOfficialLinkUrl = (url: string): boolean =>
  officialSiteDomain !== undefined && `.${hostOf(url)}`.endsWith(`.${officialSiteDomain}`)

/**
 * Throws on an address that cannot be parsed, so call it only after isOfficialLinkUrl has accepted
 * one. "/docs/start" gives link.docs, "/" gives link.website and "/pricing" gives link.resource.
 */
function defaultOfficialLinkLabel(url: string): string {
  const path = new URL(url).pathname.toLowerCase()
  const section = /^\/(docs|guides|changelog)/.exec(path)?.[1]
  return toolText(`link.${section ?? (path === '/' ? 'website' : 'resource')}`)
}

const officialLink: AssistantTool = {
  id: 'app.officialLink',
  risk: 'read',
  argsHint: `{ url: "https://${officialSiteDomain}/docs/getting-started", label?: string, description?: string }`,
  parameters: parametersOf(
    {
      url: {
        type: 'string',
        description: `An https address on ${officialSiteDomain} or one of its sub-domains, such as https://${officialSiteDomain}/docs/getting-started.`,
      },
      label: { type: 'string', description: 'A short label; taken from the path when omitted.' },
      description: { type: 'string', description: 'One line below the link.' },
    },
    'url',
  ),
  description: `Shares a link to the product's own web site or documentation (on ${officialSiteDomain}) as a card in the chat, which the user can open in the browser or copy. Use it for every link on that domain.`,
  run(args) {
    const label = toolText('link.share')
    const url = trimmedArgument(args.url)
    if (!url) {
      return toolFailure(label, `Argument "url" is required and must be an https ${officialSiteDomain} link.`)
    }
    if (!isOfficialLinkUrl(url)) {
      return toolFailure(
        label,
        `Only https links to ${officialSiteDomain} can be shared as an official link. For external third-party pages use shell.openExternal.`,
      )
    }
    // With || instead of ??, an empty label also falls back to the one taken from the path.
    const named = startOf(trimmedArgument(args.label) ?? '', 80) || defaultOfficialLinkLabel(url)
    const description = startOf(trimmedArgument(args.description) ?? '', 200)
    return {
      ok: true,
      label: toolText('link.shareLabel', { label: named }),
      output: { shared: true, url, label: named },
      card: { type: 'official-link', url, label: named, ...(description && { description }) },
    }
  },
}

/**
 * Serves as the check before the user is asked and again within run, so both apply the same rule.
 * It returns the trimmed address or throws a message that tells the model what to do instead.
 */
function externalUrl(args: JsonObject): string {
  const url = trimmedArgument(args.url) ?? ''
  if (isOfficialLinkUrl(url)) {
    throw new Error(
      'Official Korrindal links are not force-opened in a browser window. Call app.officialLink with this URL instead to render an in-chat link card.',
    )
  }
  // The host has to be equal here; sub-domains of the registry are refused.
  if (hostOf(url) === packageRegistryHost) return url
  throw new Error(
    `Only https links to allowlisted external hosts (such as ${packageRegistryHost}) can be opened.`,
  )
}

const openExternal: AssistantTool = {
  id: 'shell.openExternal',
  risk: 'write',
  argsHint: '{ url: string }',
  parameters: parametersOf(
    { url: { type: 'string', description: 'An https page outside our own site, for the system browser.' } },
    'url',
  ),
  description: `Opens a web page of somebody else (the site of the package registry) in the system browser. Only when the user clearly wants to leave the application, and never for our own site.`,
  check: externalUrl,
  describe: ({ url }) => ({
    title: toolText('host.openWebTitle'),
    detail: trimmedArgument(url) ?? 'Open a web page',
  }),
  run: (args) =>
    attempt(toolText('host.openWeb'), async () => {
      const url = externalUrl(args)
      // Outside the desktop application aiToolApi is absent, so the answer is undefined and the
      // next line reports that the action needs the desktop.
      const answer = await window.aiToolApi?.invoke('shell.openExternal', { url })
      if (!answer?.success) throw new Error(answer?.error || i18n.t('aiChat.host.desktopOnlyAction'))
      return { opened: url }
    }),
}

/** There is nowhere to go until package.json names our sites. */
export const officialLinkTools = officialSiteDomain ? [officialLink] : []
/**
 * The condition matters to externalUrl, too: an address without an acceptable host gives undefined
 * there, which would equal a registry host that is not set.
 */
export const externalLinkTools = packageRegistryHost ? [openExternal] : []
