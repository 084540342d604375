/** Stands in for what runs a company's proxy script, which would make a small program large. */
export function proxyByScript(_, address) {
  throw new Error(`The system's proxy is chosen by the script ${address}: name the proxy in HTTPS_PROXY.`)
}
