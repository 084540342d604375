import { type UserInfo, userInfo } from 'node:os'

/** The user as the system knows it; in many containers it knows only a number. */
export function thisUser(): UserInfo<string> | undefined {
  try {
    return userInfo()
  } catch {
    return undefined
  }
}
