/**
 * Without a locale of UTF-8 a browser on Linux can't name files with umlauts, and ends as soon as it meets one in the
 * path of its profile.
 */
export function inUtf8(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const characters = env.LC_ALL || env.LC_CTYPE || env.LANG || ''
  if (process.platform !== 'linux' || /utf-?8/i.test(characters)) return env
  return { ...env, LC_ALL: undefined, LC_CTYPE: 'C.UTF-8' }
}
