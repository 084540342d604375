import { create } from 'zustand'
import type { ShellQuestion } from '../../bridge/services/shell'
import { askForCredentials } from '../../documents/credentials/credential-questions'

/** What the host asks of the user, oldest first. */
export const useWaitingQuestions = create<readonly ShellQuestion[]>(() => [])

/** Called before the first screen stands, since the host may ask as soon as the page talks to it. */
export function receiveQuestions() {
  window.shellApi?.onAsk(async (question) => {
    if (question.kind !== 'credentials') {
      return useWaitingQuestions.setState((waiting) => [...waiting, question], true)
    }
    const isGranted = await askForCredentials(question.wish)
    void window.shellApi?.answer(question.id, isGranted ? [] : null)
  })
}

export function answerQuestion(id: string, paths: string[] | null) {
  useWaitingQuestions.setState((waiting) => waiting.filter((question) => question.id !== id), true)
  void window.shellApi?.answer(id, paths)
}
