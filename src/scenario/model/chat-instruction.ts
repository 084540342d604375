import { planLimits } from './plan/scenario-plan'

/** What a message asks of the latest plan. A member that is missing was not spoken of. */
export interface ScenarioInstruction {
  run: boolean
  refine: boolean
  iterations?: number
  stopOnFailure?: boolean
}

const number = '(?:\\d+|[一二两三四五六七八九十]+)'
const failure = '(?:错误|失败|报错|异常)'
const addOrChange = '添加|增加|新增|补充|修改|调整|更新|删除|移除|去掉|改成|设为|设置'
const ofTests = 'test data|data rows?|assertions?|test cases?'
const ofTestsInChinese = '测试数据|数据行|断言|用例'

/** At most so many characters of the same sentence. */
const gap = (most: number) => `[^.。\\n\\r\\u2028\\u2029]{0,${most}}`
const chinese = (source: string) => new RegExp(source)
/** `<a|b>` stands for one of these words, whole. */
const english = (source: string) => new RegExp(source.replace(/<([^<>]+)>/g, '\\b(?:$1)\\b'), 'i')

/** A command begins a sentence or a part of one; what describes an API has the same words in its midst. */
const command =
  "(?:^|[.,;:!?]\\s*|<and|then|but|so>\\s+)(?:(?:<ok|okay|yes|now|please|just|then|can you|could you|would you|let's|i want to|i want you to|i'd like you to>)[\\s,]+)*"
const theTest =
  '(?:(?:<the|this|that|my|our|all|whole|entire|current|existing|active|latest|same|prepared|test|scenario>)\\s+)*<scenario|tests?|flow|plan>'
const end =
  '(?=\\s*(?:$|[.,;:!?]|<and|then|but|again|now|once|twice|one more time|please|with|against|on|until|for me|\\d+>))'
const atOnce = '(?:\\s+<again|now|please|once more|one more time>)*\\s*(?:$|[.,;!?])'
/** The same in Chinese, where no blank parts the words. */
const chineseCommand =
  '(?:^|[，。；：！？、,.;:!?\\s])(?:好的?|行|可以|请|麻烦|帮我|给我|你|能不能|能|我[要想]|现在|马上|立即|直接|去|来|然后|接着|先|再|重新|[把将](?:这个|该|此|当前|所有)?(?:测试|场景|流程|计划|用例|它们?))*'
const chineseEnd = '(?:吧|了|吗|看看)*\\s*(?=$|[，。；！？,.;!?])'
const haltInChinese = `停(?:止|下来?)?(?:执行|运行|测试)?${chineseEnd}`

/** What a test has as well as an API. */
const designed =
  /\b(?:endpoints?|operations?|routes?|paths?|schemas?|models?|objects?|entit(?:y|ies)|propert(?:y|ies)|fields?|attributes?|columns?|tables?|parameters?|arrays?|lists?|enums?|types?|resources?|mock|servers?|database|spec|specification|documentation|descriptions?|formats?|required|mandatory|optional|nullable|health)\b|\b(?:GET|PUT|POST|PATCH|DELETE) \/|\b(?:to|from|in|of) (?:the )?[A-Z][a-z]|字段|属性|接口|资源|模型|模拟|服务器|数据库|枚举|参数|类型|返回|响应|描述|文档|规范|格式|必填|可选|每页/

const questions = [
  chinese('实际运行|并没|没用上|没有用上|未生效|为什么|什么原因'),
  chinese('其实|仍然|还是停了|只运行了|只跑了|只执行了|又说|我说过|(?:刚才|之前)[让说]|上次'),
  english('<bug|issue|problem>'),
  // "How do I run this in CI?"
  english('^<how|why|what|where|which|who>'),
  english('^<when> <do|does|did|is|are|can|should|will>'),
  chinese('怎么|怎样|如何'),
]

const runs = [
  chinese(`${chineseCommand}开始(?:测试|执行|运行|跑)(?![的时日前后])`),
  chinese(`${chineseCommand}跑一?下`),
  chinese(`${chineseCommand}(?:执行|运行|跑|测试?(?=一))(?:一下|下|一次|一遍|它们?)*${chineseEnd}`),
  chinese(
    `${chineseCommand}(?:执行|运行|跑|启动)(?:一下|下|一次|一遍)?(?:这个|该|此|这些)?(?:场景|流程|测试|用例|接口|api|API|计划)(?![的时日前后])`,
  ),
  english(
    `${command}<start|begin|run|rerun|re-run|repeat|retry|execute|perform|go ahead with>\\s+${theTest}${end}`,
  ),
  english(`${command}<run|rerun|re-run|repeat|retry>${atOnce}`),
  english("<let's> <run|test>(?: <it|this|them>)?\\s*(?:[.!]|$)"),
]

/** They mean the test unless something else was spoken of before. */
const runsOfIt = english(
  `${command}(?:<run|rerun|re-run|execute>\\s+<it|this|them>${end}|<start|begin|go ahead with|test>\\s+<it|this|them>${atOnce})`,
)

const change = 'add|include|append|create|generate|build|update|change|modify|adjust|set|remove|delete|drop'
const refinements = [
  chinese(`(?:加|${addOrChange})${gap(16)}(?:${ofTestsInChinese})`),
  chinese(`(?:${ofTestsInChinese})${gap(16)}(?:${addOrChange})`),
  chinese(
    `(?:再|来|给|需要|要|想|准备|加|补|换|配|弄|整|安排)${gap(12)}${number}\\s*[条个组行]?${gap(6)}(?:${ofTestsInChinese})`,
  ),
  english(`${command}<modify|adjust|update|refine>\\s+${theTest}${end}`),
  english(`${command}<${change}>${gap(32)}<${ofTests}>`),
  english(`<${ofTests}>${gap(32)}<add|include|update|change|modify|remove|delete|generate>`),
  english('<\\d+>\\s+more\\s+<assertions?|data rows?|test cases?|test data>'),
]

/** Words of an API, too: they mean the test where nothing else is spoken of. */
const vagueRefinements = [
  chinese(
    `${chineseCommand}(?:修改|调整|更新|完善|细化)(?:当前|这个|该|此|现有|原有)?[^。\\n\\r\\u2028\\u2029]{0,8}(?:场景|流程|计划)`,
  ),
  chinese(`(?:加|${addOrChange})${gap(16)}(?:数据集|检查点|步骤)`),
  chinese(`(?:数据集|检查点|步骤)${gap(16)}(?:${addOrChange})`),
  chinese(`(?:删除|移除|去掉|修改|跳过)第${number}步|第${number}步(?:删|去掉|改成|跳过)`),
  chinese(`(?:再|来|给|准备|加|补|换|配|弄|整|安排)${gap(12)}${number}\\s*[条个组行]?${gap(6)}数据`),
  english(`${command}<${change}>${gap(32)}<steps?|checks?|dataset>`),
  english(`<steps?|dataset>${gap(32)}<add|include|update|change|modify|remove|delete|generate>`),
]

const counts = [
  chinese(`${chineseCommand}循环(?:执行|运行|跑)?${gap(8)}[次遍轮]`),
  chinese(`${chineseCommand}(?:执行|运行|跑|重复)${gap(8)}${number}\\s*[次遍轮]`),
  chinese(`${chineseCommand}${number}\\s*[次遍轮]\\s*(?:循环|重复)`),
  english(`${command}<run|execute|repeat|loop>\\s+(?:(?:${theTest}|<it|this|them>)\\s+)?<\\d+>\\s*<times?>`),
  english('(?:^|[.,;]\\s*)<\\d+>\\s*<times|iterations|loops|runs>\\s*(?:$|[.,;!])'),
  english(`${command}<loop>\\s+(?:<it|this>\\s+)?<\\d+>`),
]

const continuations = [
  chinese(`(?:不要|不用|无需|别)${haltInChinese}`),
  chinese(
    `${chineseCommand}(?:(?:遇到?|测试|步骤|有)?${failure}|出错)(?:时|后|了)?(?:也|仍|继续)(?:要|然|继续|执行|运行|跑|测试)*${chineseEnd}`,
  ),
  chinese(`${chineseCommand}(?:继续执行|忽略(?:所有)?(?:错误|失败))${chineseEnd}`),
  english(
    `${command}<continue|proceed|keep going>${gap(24)}<on|despite|past|through|after|when|if>${gap(12)}<errors?|failures?|fails?|failing steps?>${end}`,
  ),
  english(`${command}<don'?t|do not> stop(?=\\s*(?:$|[.,;!]|<on|at|when|if|after>))`),
  english(`${command}<ignore>\\s+(?:<the|all|any>\\s+)?<errors?|failures?|failings?>${end}`),
]

const stops = [
  chinese(`(?:遇到?${failure}|出错)${gap(6)}${haltInChinese}`),
  english(
    `${command}<stop>\\s+(?:<it|this>\\s+)?<on|at|after|when>${gap(12)}<errors?|failures?|fails?>${end}`,
  ),
  english('<halt on>'),
]

const holds = [
  /(?:不要|别|不必|无需|不)(?:立即|马上|现在)?(?:运行|执行|启动)/,
  english("<do not|don'?t|not yet|never>\\s+<run|execute|start>"),
]

/** Says nothing of how often. */
const onceMore = /再[^，。\d]{0,6}一[次遍]/
const runVerb = /执行|运行|跑|重复|run|execute|loop|repeat/i

/** Reads English and Chinese. A question about a run asks for nothing. */
export function parseScenarioInstruction(message: string): ScenarioInstruction {
  const text = message.trim().replaceAll('’', "'")
  const says = (phrases: readonly RegExp[]) => phrases.some((phrase) => phrase.test(text))
  if (!text || says(questions)) return { run: false, refine: false }
  const isCounted = says(counts) && !onceMore.test(text)
  const iterations = isCounted ? countIn(text) : undefined
  const itself = runsOfIt.exec(text)
  const isOfIt = itself !== null && !designed.test(text.slice(0, itself.index))
  const asksToRun = isOfIt || says(runs) || (isCounted && runVerb.test(text))
  const stopOnFailure = says(continuations) ? false : says(stops) ? true : undefined
  return {
    run: asksToRun && !says(holds),
    refine: says(refinements) || (says(vagueRefinements) && !designed.test(text)),
    ...(iterations && { iterations: Math.min(iterations, planLimits.iterations) }),
    ...(stopOnFailure !== undefined && { stopOnFailure }),
  }
}

/** Whether a message that names endpoints wants them tested. A path may hold the same words. */
export const asksForTest = (message: string): boolean =>
  !questions.some((phrase) => phrase.test(message.trim())) &&
  /(?<![\w/{.-])(?:run|execute|tests?)\b|测试|执行|运行|跑/i.test(message)

const digits = '一二三四五六七八九'
const digitValue = (digit: string): number => (digit === '两' ? 2 : digits.indexOf(digit) + 1)

/** The number of times, or else the first of the whole message. */
function countIn(text: string): number | undefined {
  const counted = /\d+(?=\s*(?:times?|iterations|loops|runs)\b)/i.exec(text) ?? /\d+/.exec(text)
  const written = Number(counted?.[0])
  if (written > 0 && Number.isFinite(written)) return written
  const [, tens, units] = /([二三四五六七八九]?)十([一二三四五六七八九]?)/.exec(text) ?? []
  if (tens !== undefined) return 10 * digitValue(tens || '一') + (units ? digitValue(units) : 0)
  const digit = /[一二两三四五六七八九]/.exec(text)?.[0]
  return digit ? digitValue(digit) : undefined
}
