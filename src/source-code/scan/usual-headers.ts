/** Every request has these, or a proxy adds them; they say nothing of one operation. */
export const usualHeaders =
  /^(?:authorization|content-type|content-length|content-encoding|accept|accept-.*|user-agent|host|cookie|origin|referer|connection|forwarded|(?:http_)?x[-_](?:original[-_])?forwarded[-_].*|traceparent|tracestate|x-b3-.*|x-amzn-trace-id|x-vercel-.*|x-cloud-trace-context|x-real-ip|(?:cf|do)-connecting-ip|(?:true|x|fastly|x-cluster)-client-ip|cf-(?:ipcountry|ray)|cdn-.*|sec-.*|access-control-request-.*|get|has|(?:wl-)?proxy-client-ip|http_client_ip|remote_addr)$/i
