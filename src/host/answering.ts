import { errorText } from '../base/error-text'
import type { Failure } from '../bridge/answers'
import { fileErrorText } from './file-error-text'

/** What the work gives, as an answer. Its failure becomes a text that the page can show, after the `problem`. */
export async function answering<Fields>(
  work: () => Fields | Promise<Fields>,
  problem?: string,
): Promise<({ success: true } & Fields) | Failure> {
  try {
    return { success: true, ...(await work()) }
  } catch (error) {
    return { success: false, error: problem ? `${problem} ${errorText(error)}` : errorText(error) }
  }
}

/** The same for work that writes files: what kept it from that is said in words. */
export const answeringWrite: typeof answering = (work, problem) =>
  answering(async () => {
    try {
      return await work()
    } catch (error) {
      throw new Error(fileErrorText(error))
    }
  }, problem)
