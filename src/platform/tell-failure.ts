import { errorText } from '../base/error-text'
import { type Answer, granted } from '../bridge/answers'
import { showErrorToast } from '../ui-kit/app-toaster'

/** For what is done out of the page's sight, such as opening a folder: its user hears only what went wrong. */
export async function tellFailure(work: Promise<Answer>): Promise<void> {
  try {
    granted(await work)
  } catch (error) {
    showErrorToast(errorText(error), undefined, 'host-work')
  }
}
