import { escapeHtml } from '../../../base/escape-html'

export interface HtmlPermissions {
  allowScripts?: boolean
  allowExternalResources?: boolean
}

/**
 * A page of foreign HTML for a sandboxed frame: it reaches nobody and runs nothing. Its links ask for a new window,
 * which the sandbox refuses.
 */
export function sandboxedHtmlDocument(
  html: string,
  { allowScripts, allowExternalResources }: HtmlPermissions,
): string {
  const sources = allowExternalResources === true ? 'data: blob: https: http:' : 'data: blob:'
  const policy = [
    "default-src 'none'",
    `img-src ${sources}`,
    `media-src ${sources}`,
    `style-src 'unsafe-inline'${allowExternalResources === true ? ' https: http:' : ''}`,
    `font-src ${sources}`,
    `script-src ${allowScripts === true ? "'unsafe-inline' 'unsafe-eval'" : "'none'"}`,
    "connect-src 'none'",
    "frame-src 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "navigate-to 'none'",
  ].join('; ')
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${escapeHtml(policy)}">
<meta name="referrer" content="no-referrer">
<base target="_blank">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>html, body { margin: 0; padding: 0; min-height: 100%; } * { box-sizing: border-box; }</style>
</head>
<body>${html}</body>
</html>`
}
