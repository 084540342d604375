import { planLimits } from './plan/scenario-plan'
import { type RunClause, type RunSettings, readRunCommand } from './run-command'
import { isProduction, type NamedServer } from './server-kinds'

/** What a message asks of the latest plan. A setting that is missing was not spoken of. */
export interface ScenarioInstruction extends RunSettings {
  run: boolean
  /** The plan is to change first: the message says more than how often, where and how far it is to run. */
  refine: boolean
}

const number = '(?:\\d+|[一二两三四五六七八九十]+)'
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
/** The same in Chinese, where no blank parts the words. */
const chineseCommand =
  '(?:^|[，。；：！？、,.;:!?\\s])(?:好的?|行|可以|请|麻烦|帮我|给我|你|能不能|能|我[要想]|现在|马上|立即|直接|去|来|然后|接着|先|再|重新|[把将](?:这个|该|此|当前|所有)?(?:测试|场景|流程|计划|用例|它们?))*'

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

/** Whoever writes more says more than "run it". */
const longestCommand = 500

/**
 * Reads what a message asks of a plan. What is not understood to its last word runs nothing by itself.
 *
 * @param servers that the user can name
 */
export function parseScenarioInstruction(
  message: string,
  servers: readonly NamedServer[] = [],
): ScenarioInstruction {
  const text = message.trim().replaceAll('’', "'")
  const nothing = { run: false, refine: false }
  if (!text || questions.some((phrase) => phrase.test(text))) return nothing
  if (text.length > longestCommand) return { ...nothing, refine: asksToRefine(text) }

  const { clauses, settings } = readRunCommand(text, servers)
  const { iterations } = settings
  if (iterations) settings.iterations = Math.min(iterations, planLimits.iterations)
  const first = clauses.findIndex(({ asksToRun }) => asksToRun)
  const { isOfIt, start } = clauses[first] ?? {}
  const isOfOther = isOfIt && designed.test(text.slice(0, start))
  const run = first >= 0 && !isOfOther && !clauses.some(({ holds }) => holds)
  const rest = clauses.filter(({ isRead }) => !isRead)
  if (rest.length === 0) return isOfOther ? nothing : { ...settings, run, refine: false }
  // "Everywhere but on production", "as on production": who says more than is understood has to choose it.
  if (servers.some((server) => server.url === settings.server && isProduction(server))) settings.server = null

  /** And not of a wish of its own, for the API. */
  const isOfTest = (clause: RunClause) =>
    clause.asksToRun ||
    clause.isLimit ||
    asksToRefine(clause.text) ||
    (clauses.indexOf(clause) > first && !designed.test(clause.text))
  if (run) return rest.every(isOfTest) ? { ...settings, run, refine: true } : nothing
  return asksToRefine(text) ? { ...settings, ...nothing, refine: true } : nothing
}

const asksToRefine = (text: string): boolean =>
  refinements.some((phrase) => phrase.test(text)) ||
  (!designed.test(text) && vagueRefinements.some((phrase) => phrase.test(text)))

/** Whether a message that names endpoints wants them tested. A path may hold the same words. */
export const asksForTest = (message: string): boolean =>
  !questions.some((phrase) => phrase.test(message.trim())) &&
  /(?<![\w/{.-])(?:run|execute|tests?)\b|测试|执行|运行|跑/i.test(message)
