/** How proxies are told to take the beginning of an address away before they hand a request on. */
const takingAway = [
  // nginx: `location /api/ { … proxy_pass http://server/; }`, `rewrite ^/api/(.*) /$1`
  /location\s+(?:\^~\s+)?\/([\w-]+)\/?\s*\{[^{}]{0,2000}?proxy_pass\s+https?:\/\/[^\s/;]+\/\s*;/g,
  /\brewrite\s+\^?\/([\w-]+)\S{0,40}\s+\/?\$\d/g,
  // servers of pages: `path.replace(/^\/api/, '')`, `pathRewrite: { '^/api': '' }`
  /\/\^\\\/([\w-]+)[^/\n]{0,10}\/\w*,\s*['"`]\/?['"`]/g,
  /['"`]\^\/([\w-]+)\/?['"`]\s*:\s*['"`]\/?['"`]/g,
  // Caddy, Traefik
  /\b(?:handle_path|strip_prefix)\s+\/([\w-]+)/g,
  /\bstripprefix\S{0,40}prefixes[=:\s-]+["']?\/([\w-]+)/gi,
  // YARP
  /"PathRemovePrefix"\s*:\s*"\/?([\w-]+)/g,
]
const isProxy = /proxy|rewrite|strip_?prefix|RemovePrefix|handle_path/i

/** The first parts of addresses that a program behind such a proxy never sees. */
export function takenAway(text: string): string[] {
  if (!isProxy.test(text)) return []
  return takingAway.flatMap((pattern) => [...text.matchAll(pattern)].map(([, part]) => part!.toLowerCase()))
}
