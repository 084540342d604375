// The script of the host's page in the system's browser, where the user is signed in to Cloud already. It opens the
// import page as the application does in a browser tab, and tells the host how that went.
import { errorText } from '../../base/error-text'
import { exchangeWithCloud } from './exchange'
import type { OpenerAnswer, OpenerCancel, OpenerTask } from './opener-line'

const text = document.querySelector('p')!
const button = document.querySelector('button')!
const say = (words: string) => {
  text.textContent = words
}
const notNeeded = 'This page is no longer needed. You can close it and return to Korrindal.'

const key = location.hash.slice(1)
// It has opened the door once and does so never again.
history.replaceState(null, '', location.pathname)
const socket = new WebSocket(location.origin.replace('http', 'ws'), ['korrindal', key])
const gone = new AbortController()
const canceled = new AbortController()
let isDone = false

function tell(answer: OpenerAnswer) {
  isDone = true
  socket.send(JSON.stringify(answer))
}

socket.addEventListener('close', () => {
  gone.abort()
  button.hidden = true
  if (!isDone) say(notNeeded)
})

socket.addEventListener('message', ({ data }: MessageEvent<string>) => {
  const said: OpenerTask | OpenerCancel = JSON.parse(data)
  if ('request' in said) return offer(said)
  canceled.abort(new Error(said.canceled))
  if (button.hidden) return
  button.hidden = true
  say(notNeeded)
  tell({ error: said.canceled })
})

function offer({ cloudOrigin, request }: OpenerTask) {
  say(`Korrindal wants to ${request.action} “${request.name}” on ${new URL(cloudOrigin).host}.`)
  button.hidden = false
  button.focus()
  button.addEventListener('click', async () => {
    button.hidden = true
    say('Continue in the window that has opened. Keep this page open until it is done.')
    const answer = await exchangeWithCloud(cloudOrigin, async () => request, {
      canceled: canceled.signal,
      gone: gone.signal,
    }).then(
      (link): OpenerAnswer => ({ link }),
      (error): OpenerAnswer => ({ error: errorText(error) }),
    )
    if (gone.signal.aborted) return
    say(
      `${'link' in answer ? 'Done.' : 'That did not work.'} You can close this page and return to Korrindal.`,
    )
    tell(answer)
  })
}
