/** Whether people expect a body where a request of this method describes itself. */
export const takesBody = (method: string): boolean =>
  ['post', 'put', 'patch', 'query'].includes(method.toLowerCase())
