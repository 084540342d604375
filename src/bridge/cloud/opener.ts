// The script of the host's page in the system's browser, where the user is signed in to Cloud already. It opens the
// import page as the application does in a browser tab, and tells the host how that went.
import { errorText } from '../../base/error-text'
import { exchangeWithCloud } from './exchange'
import type { OpenerAnswer, OpenerTask } from './opener-line'

const text = document.querySelector('p')!
const button = document.querySelector('button')!
const say = (words: string) => {
  text.textContent = words
}

const key = location.hash.slice(1)
// It has opened the door once and does so never again.
history.replaceState(null, '', location.pathname)
const socket = new WebSocket(location.origin.replace('http', 'ws'), ['korrindal', key])
const left = new AbortController()
let isDone = false

socket.addEventListener('close', () => {
  left.abort()
  button.hidden = true
  if (!isDone) say('This page is no longer needed. You can close it and return to Korrindal.')
})

socket.addEventListener('message', ({ data }: MessageEvent<string>) => {
  const { cloudOrigin, request }: OpenerTask = JSON.parse(data)
  say(`Korrindal wants to ${request.action} “${request.name}” on ${new URL(cloudOrigin).host}.`)
  button.hidden = false
  button.focus()
  button.addEventListener('click', async () => {
    button.hidden = true
    say('Continue in the window that has opened. Keep this page open until it is done.')
    const answer = await exchangeWithCloud(cloudOrigin, async () => request, left.signal).then(
      (link): OpenerAnswer => ({ link }),
      (error): OpenerAnswer => ({ error: errorText(error) }),
    )
    if (left.signal.aborted) return
    isDone = true
    say(
      `${'link' in answer ? 'Done.' : 'That did not work.'} You can close this page and return to Korrindal.`,
    )
    socket.send(JSON.stringify(answer))
  })
})
