/*
 * Checks serializeParameter against three tables: styles by shape of value, URI templates with
 * their expansions, and values that may keep reserved marks. The first two put the returned pairs
 * together into the text of a URL or cookie, because styles differ in how many pairs they give and
 * in what the value already holds. A last test feeds broken text to the encoders.
 */
import { expect, test } from 'vitest'
import { serializeParameter } from './serialize-parameter'
import { encodeComponent, encodeInPath } from './text'

const array = ['blue', 'black', 'brown']
/**
 * Numbers show that members other than strings are written as JSON text; the expected columns rely
 * on the order of the keys.
 */
const object = { R: 100, G: 200, B: 150 }

/** The table of OpenAPI: an empty text, a text, a list and an object; a dash where a style is not made for a value. */
test.each([
  ['matrix', false, ';color', ';color=blue', ';color=blue,black,brown', ';color=R,100,G,200,B,150'],
  ['matrix', true, ';color', ';color=blue', ';color=blue;color=black;color=brown', ';R=100;G=200;B=150'],
  ['label', false, '.', '.blue', '.blue,black,brown', '.R,100,G,200,B,150'],
  ['label', true, '.', '.blue', '.blue.black.brown', '.R=100.G=200.B=150'],
  ['simple', false, '', 'blue', 'blue,black,brown', 'R,100,G,200,B,150'],
  ['simple', true, '', 'blue', 'blue,black,brown', 'R=100,G=200,B=150'],
  ['form', false, 'color=', 'color=blue', 'color=blue,black,brown', 'color=R,100,G,200,B,150'],
  ['form', true, 'color=', 'color=blue', 'color=blue&color=black&color=brown', 'R=100&G=200&B=150'],
  ['spaceDelimited', false, '-', '-', 'color=blue%20black%20brown', 'color=R%20100%20G%20200%20B%20150'],
  ['pipeDelimited', false, '-', '-', 'color=blue%7Cblack%7Cbrown', 'color=R%7C100%7CG%7C200%7CB%7C150'],
  ['deepObject', true, '-', '-', '-', 'color%5BR%5D=100&color%5BG%5D=200&color%5BB%5D=150'],
  ['cookie', false, 'color=', 'color=blue', 'color=blue,black,brown', 'color=R,100,G,200,B,150'],
  ['cookie', true, 'color=', 'color=blue', 'color=blue&color=black&color=brown', 'R=100&G=200&B=150'],
])('%s, exploded: %s', (style, explode, ...expected) => {
  // The place picks the encoder. Styles without an entry here, such as form and deepObject, belong
  // to the query.
  const place = { matrix: 'path', label: 'path', simple: 'path', cookie: 'cookie' }[style] ?? 'query'
  // The order must match the expected columns, which are looked up by the same index.
  const written = ['', 'blue', array, object].map((value, at) => {
    // A dash skips the call and says nothing of its result: spaceDelimited with "blue" would still
    // give a pair.
    if (expected[at] === '-') return '-'
    const pairs = serializeParameter({ name: 'color', in: place, style, explode, value })
    // In a path the value is complete by itself: matrix gives the pair "color" and ";color=blue",
    // so joining in the name would write it twice. An exploded object in a query gives a pair for
    // each member, hence the "&".
    return pairs.map((pair) => (place === 'path' ? pair[1] : pair.join('='))).join('&')
  })
  expect(written).toEqual(expected)
})

/** What RFC 6570 gives as examples, by operator. */
const values: Record<string, unknown> = {
  count: ['one', 'two', 'three'],
  dom: ['example', 'com'],
  dub: 'me/too',
  hello: 'Hello World!',
  half: '50%',
  var: 'value',
  who: 'fred',
  base: 'http://example.com/home/',
  path: '/foo/bar',
  list: ['red', 'green', 'blue'],
  keys: { semi: ';', dot: '.', comma: ',' },
  v: '6',
  x: '1024',
  y: '768',
  empty: '',
}
/**
 * "?" and "&" share a style, since they differ only in the mark before the first pair, which
 * expand adds itself.
 */
const styles: Record<string, { in: string; style: string }> = {
  '': { in: 'path', style: 'simple' },
  '.': { in: 'path', style: 'label' },
  ';': { in: 'path', style: 'matrix' },
  '?': { in: 'query', style: 'form' },
  '&': { in: 'query', style: 'form' },
}

/** A template of one operator, expanded as a request is: each variable by its parameter. */
function expand(template: string): string {
  // "?fixed=yes{&x}" splits into the start "?fixed=yes", the operator "&", the names "x" and an
  // empty end. Without an operator the second group is empty, which is a key of styles too.
  const [, start = '', operator = '', names = '', end = ''] = /^(.*?)\{([.;?&]?)(.*?)\}(.*)$/.exec(template)!
  const pairs = names.split(',').flatMap((written) => {
    const name = written.replace('*', '')
    const explode = written.endsWith('*')
    // "undef" has no entry in values, so it yields no pair and leaves no mark behind, while
    // "empty" yields one with an empty text. Explode is always given, as a form would otherwise
    // explode by default.
    return serializeParameter({ ...styles[operator]!, name, value: values[name], explode })
  })
  const isQuery = operator === '?' || operator === '&'
  const texts = pairs.map((pair) => (isQuery ? pair.join('=') : pair[1]))
  // Label and matrix values bring their own leading mark, so they are joined with nothing:
  // ";x=1024" and ";y=768". Simple ones need the comma, as in "1024,768".
  return start + (isQuery ? operator + texts.join('&') : texts.join(operator ? '' : ',')) + end
}

// Cases are parted by two or more blanks, line breaks included. Each is cut at the "=" that
// follows the closing brace and any word after it, so "{base}index" stays whole and an "=" before
// the brace or in the expected text does no harm.
test.each(
  `{var}=value  {hello}=Hello%20World%21  {half}=50%25  O{empty}X=OX  {x,y}=1024,768  {x,hello,y}=1024,Hello%20World%21,768
  ?{x,empty}=?1024,  ?{x,undef}=?1024  {base}index=http%3A%2F%2Fexample.com%2Fhome%2Findex  {list}=red,green,blue
  {list*}=red,green,blue  {keys}=semi,%3B,dot,.,comma,%2C  {keys*}=semi=%3B,dot=.,comma=%2C  {count}=one,two,three
  {.who}=.fred  {.who,who}=.fred.fred  {.half,who}=.50%25.fred  www{.dom*}=www.example.com  X{.var}=X.value
  X{.empty}=X.  X{.undef}=X  X{.list}=X.red,green,blue  X{.list*}=X.red.green.blue  X{.keys}=X.semi,%3B,dot,.,comma,%2C
  X{.keys*}=X.semi=%3B.dot=..comma=%2C  {;who}=;who=fred  {;half}=;half=50%25  {;empty}=;empty
  {;v,empty,who}=;v=6;empty;who=fred  {;v,undef,who}=;v=6;who=fred  {;x,y}=;x=1024;y=768  {;x,y,empty}=;x=1024;y=768;empty
  {;list}=;list=red,green,blue  {;list*}=;list=red;list=green;list=blue  {;keys}=;keys=semi,%3B,dot,.,comma,%2C
  {;keys*}=;semi=%3B;dot=.;comma=%2C  {;hello}=;hello=Hello%20World%21  {?who}=?who=fred  {?half}=?half=50%25
  {?x,y}=?x=1024&y=768  {?x,y,empty}=?x=1024&y=768&empty=  {?x,y,undef}=?x=1024&y=768  {?list}=?list=red,green,blue
  {?list*}=?list=red&list=green&list=blue  {?keys}=?keys=semi,%3B,dot,.,comma,%2C  {?keys*}=?semi=%3B&dot=.&comma=%2C
  {&who}=&who=fred  ?fixed=yes{&x}=?fixed=yes&x=1024  {&x,y,empty}=&x=1024&y=768&empty=  {&list*}=&list=red&list=green&list=blue`
    .split(/\s{2,}/)
    .map((line) => /^((?:[^{]*)\{.*?\}\w*)=(.*)$/.exec(line)!.slice(1) as [string, string]),
)('the URI template %s is %s', (template, expected) => {
  expect(expand(template)).toBe(expected)
})

test.each([
  ['query', 'C# dev', 'C%23%20dev'],
  ['query', '100% of a/b?c:d@e', '100%25%20of%20a/b?c:d@e'],
  ['query', 'a&b+c', 'a%26b%2Bc'],
  ['query', 'a%20b', 'a%20b'],
  ['path', 'a/b?c#d;e=1', 'a%2Fb%3Fc%23d;e=1'],
])('in a %s that allows reserved marks %s is %s', (place, value, expected) => {
  // A "%" that starts an escape stays, as in "a%20b", but a bare one becomes "%25". In a query "&"
  // and "+" are still encoded, in a path "/" and "?" are.
  expect(serializeParameter({ name: 'q', in: place, value, allowReserved: true })[0]![1]).toBe(expected)
})

test('half a character is no reason to fail', () => {
  // A lone surrogate makes encodeURIComponent throw; here it has to come out as U+FFFD, whose
  // UTF-8 bytes are EF BF BD.
  expect([encodeComponent('a\uD83D'), encodeInPath('a\uD83D')]).toEqual(['a%EF%BF%BD', 'a%EF%BF%BD'])
})
