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
const partOfPlan = '测试数据|数据行|数据集|断言|检查点|步骤'
const ofTests = 'test data|data rows?|assertions?|test cases?'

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
  '(?=\\s*(?:$|[.,;:!?]|<and|then|but|again|now|once|twice|please|with|against|on|until|for me|\\d+>))'
/** What a test has as well as an API. */
const designed =
  /\b(?:endpoints?|operations?|routes?|paths?|schemas?|models?|objects?|entit(?:y|ies)|propert(?:y|ies)|fields?|attributes?|columns?|tables?|parameters?|arrays?|lists?|enums?|types?|resources?|mock|servers?|database|spec|specification|documentation|health)\b|\b(?:GET|PUT|POST|PATCH|DELETE) \/|\b(?:to|from|in|of) (?:the )?[A-Z][a-z]/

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
  chinese('开始(?:测试|执行|运行|跑)'),
  chinese('跑一?下'),
  chinese('(?:现在|马上|直接|去|帮我|请|立即)(?:执行|运行|跑)'),
  chinese('(?:执行|运行|跑)(?:一下|下)?(?:这个|该|此|这些)?(?:场景|流程|测试|用例|接口|api|API|计划)'),
  chinese('启动(?:场景|测试|流程)'),
  english(`${command}<start|begin|run|rerun|execute|go ahead with>\\s+(?:${theTest}|<it|this|them>)${end}`),
  english("<let's> <run|test>(?: <it|this|them>)?\\s*(?:[.!]|$)"),
]

const change = 'add|include|append|create|generate|build|update|change|modify|adjust|set|remove|delete|drop'
const refinements = [
  chinese(
    '(?:修改|调整|更新|完善|细化)(?:当前|这个|该|此|现有|原有)?[^。\\n\\r\\u2028\\u2029]{0,8}(?:场景|流程|计划)',
  ),
  english(`${command}<modify|adjust|update|refine>\\s+${theTest}${end}`),
  chinese(`(?:加|${addOrChange})${gap(16)}(?:用例|${partOfPlan})`),
  chinese(`(?:${partOfPlan})${gap(16)}(?:${addOrChange})`),
  chinese(
    `(?:再|来|给|需要|要|想|准备|加|补|换|配|弄|整|安排)${gap(12)}${number}\\s*[条个组行]?${gap(6)}(?:测试数据|数据|断言|用例)`,
  ),
  english(`${command}<${change}>${gap(32)}<${ofTests}>`),
  english(`<${ofTests}>${gap(32)}<add|include|update|change|modify|remove|delete|generate>`),
  english('<\\d+>\\s+more\\s+<assertions?|data rows?|test cases?|test data>'),
]

/** Words of an API, too: they mean the test where nothing else is spoken of. */
const vagueRefinements = [
  english(`${command}<${change}>${gap(32)}<steps?|checks?|dataset>`),
  english(`<steps?|dataset>${gap(32)}<add|include|update|change|modify|remove|delete|generate>`),
]

const counts = [
  chinese(`循环(?:执行|运行|跑)?${gap(8)}[次遍轮]`),
  chinese(`(?:执行|运行|跑|重复)${gap(8)}${number}\\s*[次遍轮]`),
  chinese('[次遍轮]\\s*(?:循环|重复)'),
  english(`${command}<run|execute|repeat|loop>\\s+(?:(?:${theTest}|<it|this|them>)\\s+)?<\\d+>\\s*<times?>`),
  english('(?:^|[.,;]\\s*)<\\d+>\\s*<times|iterations|loops|runs>\\s*(?:$|[.,;!])'),
  english(`${command}<loop>\\s+(?:<it|this>\\s+)?<\\d+>`),
]

const continuations = [
  chinese(`遇到?${failure}${gap(8)}(?:不要|不用|无需|别|继续)${gap(4)}停`),
  chinese('(?:不要|别|不用|无需)停'),
  chinese(`${failure}(?:也|仍|继续)`),
  chinese('继续执行|忽略(?:错误|失败)'),
  english(
    `${command}<continue|proceed|keep going>${gap(24)}<on|despite|past|through|after|when|if>${gap(12)}<errors?|failures?|fails?|failing steps?>${end}`,
  ),
  english(`${command}<don'?t|do not> stop(?=\\s*(?:$|[.,;!]|<on|at|when|if|after>))`),
  english(`${command}<ignore>\\s+(?:<the|all|any>\\s+)?<errors?|failures?|failings?>${end}`),
]

const stops = [
  chinese(`遇到?${failure}${gap(6)}就?停`),
  chinese('出错就?停'),
  english(
    `${command}<stop>\\s+(?:<it|this>\\s+)?<on|at|after|when>${gap(12)}<errors?|failures?|fails?>${end}`,
  ),
  english('<halt on>'),
]

const holds = [
  /(?:不要|别|不必|无需|不)(?:立即|马上|现在)?(?:运行|执行|启动)/,
  english("<do not|don'?t|not yet|never>\\s+<run|execute|start>"),
]

const runVerb = /执行|运行|跑|重复|run|execute|loop|repeat/i

/** Reads English and Chinese. A question about a run asks for nothing. */
export function parseScenarioInstruction(message: string): ScenarioInstruction {
  const text = message.trim().replaceAll('’', "'")
  const says = (phrases: readonly RegExp[]) => phrases.some((phrase) => phrase.test(text))
  if (!text || says(questions)) return { run: false, refine: false }
  const isCounted = says(counts)
  const iterations = isCounted ? countIn(text) : undefined
  const asksToRun = says(runs) || (isCounted && runVerb.test(text))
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
