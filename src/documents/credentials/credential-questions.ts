import { create } from 'zustand'
import type { CredentialWish } from '../../request/model/credentials/credential-home'
import { leaveEnvironments } from '../environment/choose-environment'
import { useVariablesStore } from '../variables/variables-store'
import { belongsAt, originsOf } from './chosen-origins'

interface WaitingQuestion {
  wish: CredentialWish
  isGranted: Promise<boolean>
  settle: (isGranted: boolean) => void
}

/** Oldest first. */
export const useCredentialQuestions = create<readonly WaitingQuestion[]>(() => [])

/** A request under way that may have to wait for an answer. */
export interface Sender {
  documentId: string
  /** Somebody thinks about it: no time limit counts. */
  onAsked: () => void
  /** It shall go to the document's own server instead; absent where there is none that it could go to. */
  onSentHome?: (() => void) | undefined
}

const senders = new Set<Sender>()

/** Answers how to stop. */
export function whileSending(sender: Sender): () => void {
  senders.add(sender)
  return () => void senders.delete(sender)
}

const sendersOf = ({ documentId }: CredentialWish): Sender[] =>
  [...senders].filter((sender) => sender.documentId === documentId)

/** Only what a request itself is about can be led elsewhere. */
export const canGoHome = (wish: CredentialWish): boolean =>
  wish.origin !== undefined && !wish.ledBy && sendersOf(wish).some(({ onSentHome }) => onSentHome)

const isAlike = (one: CredentialWish, other: CredentialWish): boolean =>
  one.documentId === other.documentId &&
  one.origin === other.origin &&
  one.foreign.length === other.foreign.length &&
  one.foreign.every(({ id }) => other.foreign.some((secret) => secret.id === id))

/** What was granted to another request since this one has left. */
function isGrantedAlready({ documentId, origin, foreign }: CredentialWish): boolean {
  const { variables } = useVariablesStore.getState()
  return (
    (!origin || originsOf(documentId, () => [], false).includes(origin)) &&
    foreign.every(({ id }) => variables.find((variable) => variable.id === id)?.givenTo?.includes(documentId))
  )
}

/** Whether credentials may leave their home. A yes is remembered, and who asks the same meanwhile gets the same answer. */
export function askForCredentials(wish: CredentialWish): Promise<boolean> {
  if (isGrantedAlready(wish)) return Promise.resolve(true)
  const known = useCredentialQuestions.getState().find((waiting) => isAlike(waiting.wish, wish))
  if (known) return known.isGranted
  for (const { onAsked } of sendersOf(wish)) onAsked()
  let settle = (_: boolean) => {}
  const isGranted = new Promise<boolean>((resolve) => {
    settle = resolve
  })
  useCredentialQuestions.setState((waiting) => [...waiting, { wish, isGranted, settle }], true)
  return isGranted
}

export async function answerQuestion(
  question: WaitingQuestion,
  answer: 'send' | 'keep' | 'send home',
): Promise<void> {
  const { wish, settle } = question
  const { documentId, origin } = wish
  useCredentialQuestions.setState((waiting) => waiting.filter((other) => other !== question), true)
  if (answer === 'send') {
    if (origin) belongsAt(documentId, origin)
    give(wish)
  }
  if (answer === 'send home') {
    if (origin) await leaveEnvironments(documentId, origin)
    for (const { onSentHome } of sendersOf(wish)) onSentHome?.()
  }
  settle(answer === 'send')
}

const give = ({ documentId, foreign }: CredentialWish) =>
  useVariablesStore.setState(({ variables }) => ({
    variables: variables.map((variable) =>
      foreign.some(({ id }) => id === variable.id)
        ? { ...variable, givenTo: [...(variable.givenTo ?? []), documentId] }
        : variable,
    ),
  }))
