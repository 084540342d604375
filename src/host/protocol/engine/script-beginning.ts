// Runs before each script, on its first line, so that the script's own lines keep their numbers.

/**
 * The library takes a test for passed once its function has returned. One that is `async` has only begun then: it
 * counts when it is over, and the script waits for it.
 */
const asyncTests = `{
  const plain = pm.test, later = setTimeout, stop = clearTimeout
  pm.test = Object.assign((name, run) => plain(name, typeof run !== 'function' || run.length > 0 ? run : (done) => {
    const result = run()
    if (typeof result?.then !== 'function') return done()
    const waiting = later(() => {}, 2 ** 31 - 1)
    const end = (error) => { done(error); stop(waiting) }
    result.then(() => end(), (error) => end(error || new Error('Rejected with ' + error)))
  }), plain)
}`

/** What every other console can do, and the library's cannot. */
const wholeConsole = `{
  const { log, error } = console, starts = new Map(), counts = new Map(), now = Date.now
  const pass = (name, more) => log(name + ': ' + (starts.has(name) ? now() - starts.get(name) + ' ms' : 'no such timer'), ...more)
  const picked = (row, names) => Object.fromEntries(names.filter((name) => name in Object(row)).map((name) => [name, row[name]]))
  console.table = (rows, names) => log(Array.isArray(rows) && Array.isArray(names) ? rows.map((row) => picked(row, names)) : rows)
  console.group = console.groupCollapsed = (...label) => { if (label.length > 0) log(...label) }
  console.groupEnd = () => {}
  console.time = (name = 'default') => { starts.set(String(name), now()) }
  console.timeLog = (name = 'default', ...more) => pass(String(name), more)
  console.timeEnd = (name = 'default') => { pass(String(name), []); starts.delete(String(name)) }
  console.count = (name = 'default') => { counts.set(name, (counts.get(name) ?? 0) + 1); log(name + ': ' + counts.get(name)) }
  console.countReset = (name = 'default') => { counts.delete(name) }
  console.assert = (holds, ...said) => { if (!holds) error('Assertion failed', ...said) }
  console.dir = (value) => log(value)
  console.dirxml = console.trace = log
}`

/**
 * The library sends a script's own requests as they are written, and tells of a failure with an object that says nothing
 * as a text. Here their variables have the values of that moment, and a failure is an error. `pm` lets nobody change this one.
 */
const filledRequests = `{
  const own = pm, plain = pm.sendRequest
  const members = (part) => Object.entries(typeof part.toJSON === 'function' ? part.toJSON() : part)
  const within = (part) => Array.isArray(part) ? part.map(fill) : Object.fromEntries(members(part).map(([name, value]) => [name, fill(value)]))
  const fill = (part) => typeof part === 'string' ? own.variables.replaceIn(part) : part && typeof part === 'object' ? within(part) : part
  const asError = (error) => !error || error instanceof Error ? error : Object.assign(new Error(error.message), error)
  const called = (request, done) => plain.call(own, fill(request), (error, ...answer) => done(asError(error), ...answer))
  const awaited = (request) => plain.call(own, fill(request)).catch((error) => { throw asError(error) })
  const sendRequest = (request, done) => typeof done === 'function' ? called(request, done) : awaited(request)
  pm = Object.create(pm, { sendRequest: { value: sendRequest } })
}`

const beginning = `${asyncTests}\n${filledRequests}\n${wholeConsole}`.replace(/\n\s*/g, ';')

/** The library wants its own mark to come first. */
export const withBeginning = (code: string): string =>
  code.replace(/^(['"]use sandbox2['"];)?/, (mark) => mark + beginning)
