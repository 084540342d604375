export type ShortReply = 'apply all' | 'reject all' | 'yes' | 'no'

/** Longer texts say more than yes or no. */
const longest = 40

const filler = `(?:[\\s,.!?~，。！？、:：;；]|please|pls|plz|thanks|thank you|thx|[吧啊呀哦噢喔哈呢嘛啦请]|谢谢)*`

/** Matches a text that is one of the phrases and politeness. */
function only(phrases: string): RegExp {
  const longestFirst = phrases.split('|').sort((one, other) => other.length - one.length)
  return new RegExp(`^${filler}(?:${longestFirst.join('|')})${filler}$`, 'i')
}

const kinds: [ShortReply, RegExp][] = [
  [
    'apply all',
    only(
      'apply all|accept all|approve all|confirm all|yes to all|all good|全部应用|应用全部|全部接受|接受全部|全部同意|全部确认|全部确定|全部批准|都同意|都应用|都确定|都确认|都批准|全都应用|全都同意|全都确认',
    ),
  ],
  [
    'reject all',
    only(
      'reject all|cancel all|deny all|no to all|全部拒绝|拒绝全部|全部取消|取消全部|全部否决|否决全部|都拒绝|都取消|都否决|全都不要|全部不要|都不要',
    ),
  ],
  [
    'yes',
    only(
      'sounds good|that works|go ahead|please do|do it|lgtm|confirmed|confirm|approved|approve|accepted|accept|applied|apply|yeah|yep|yup|yes|sure|okay|ok|好的|好吧|没问题|就这样|就这么办|确认|确定|同意|批准|应用|执行|可以|行吧|行|对的|对|是的|嗯|恩|中|好|是',
    ),
  ],
  [
    'no',
    only(
      "don't|dont|do not|cancel it|cancelled|cancel|rejected|reject|decline|abort|deny|stop|nope|nah|no|先不要|暂不|不要|不可以|不行|不必|不好|不是|没有|算了|取消|拒绝|否决|停止|别了|别|没|不",
    ),
  ],
]

const toolPhrase = only(
  'go ahead|please do|do it|confirmed|confirm|approved|approve|accepted|accept|applied|apply|确认|确定|同意|批准|应用|执行|放行',
)

const normalized = (text: string): string =>
  text.normalize('NFKC').toLowerCase().replace(/[‘’]/g, "'").replace(/[“”]/g, '"').replace(/\s+/g, ' ').trim()

/** What a text that is nothing but an answer says to the last proposal. */
export function readShortReply(text: string): ShortReply | undefined {
  const said = normalized(text)
  if (!said || said.length > longest) return undefined
  return kinds.find(([, phrase]) => phrase.test(said))?.[0]
}

/** Lets a tool run: a mere "ok" may mean something else. */
export function isToolConfirmation(text: string): boolean {
  const said = normalized(text)
  const reply = readShortReply(text)
  return said.length <= longest && reply !== 'no' && reply !== 'reject all' && toolPhrase.test(said)
}
