/** Whether a value of this name tells a repeated request from a new one: the same one twice does nothing, or is refused. */
export const isOncePerRequest = (name: string): boolean => /idempot/i.test(name)
