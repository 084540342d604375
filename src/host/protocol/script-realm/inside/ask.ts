import { answered, type Door, type Failure } from '../door'
import { DOMException } from './dom-exception'

let way: Door

/** Before any script of others runs. */
export function connect(door: Door): void {
  // The only place that holds a function of Node's. What it throws (on a full stack it can't help it) is Node's, too:
  // so nobody ever sees it.
  way = (question, text) => {
    try {
      return door(question, text)
    } catch {
      throw new RangeError('Maximum call stack size exceeded')
    }
  }
}

export function ask(question: string, text: string): string {
  if (typeof question !== 'string' || typeof text !== 'string') throw new TypeError('Only texts pass.')
  const answer = way(question, text)
  if (answer[0] === answered) return answer.slice(1)
  throw errorOf(JSON.parse(answer.slice(1)))
}

export function errorOf({ name, message }: Failure): Error {
  if (name === 'TypeError') return new TypeError(message)
  if (name === 'RangeError') return new RangeError(message)
  return new DOMException(message, name)
}
