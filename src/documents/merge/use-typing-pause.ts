import { useEffect, useState } from 'react'

/** Long enough that nobody is in the middle of a word. */
const pause = 1000

/** Whether the keys have rested since something wants to be said: what opens in mid-word swallows the rest of it. */
export function useTypingPause(isWanted: boolean): boolean {
  const [isOver, setIsOver] = useState(false)
  useEffect(() => {
    if (!isWanted) return setIsOver(false)
    let timer: ReturnType<typeof setTimeout>
    const end = () => {
      removeEventListener('keydown', wait, true)
      setIsOver(true)
    }
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(end, pause)
    }
    wait()
    addEventListener('keydown', wait, true)
    return () => {
      clearTimeout(timer)
      removeEventListener('keydown', wait, true)
    }
  }, [isWanted])
  return isWanted && isOver
}
