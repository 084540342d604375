import { mentionedRefs } from '../../openapi/operation-ref'

// Whether a message is about the API as a whole, in the two languages in which people were seen to ask that.

const destructive =
  /\b(?:clear|delete|remove|drop|wipe|reset|empty|clean)\b|清空|清除|删除|移除|删掉|重置|清理/i
const document = /\b(?:spec|document|openapi)\b|文档|规范/i
const all = /\b(?:all|every|whole|entire)\b|所有|全部|整个/i
const operations = /\bapis?|\b(?:endpoint|operation|path|route)s?\b|接口|端点|路径|路由|操作/i
const change = /\b(?:add|apply|update|change|modify|set|generate|create)\b|添加|加上|修改|更新|生成|创建/i
const allOperations = /\b(?:all|every)\b[^.。\n]{0,40}\b(?:api|endpoint|operation|path|route)s?\b/i

const ofMany =
  /\ball\b[^.。\n]{0,40}\b(?:api|endpoint|operation|path|route)s\b|\bevery\b[^.。\n]{0,40}\b(?:api|endpoint|operation|path|route)\b|(?:所有|全部)[^。\n]{0,10}(?:接口|端点|路径|路由|操作)/i

export function detectGlobalIntent(text: string): boolean {
  // "The whole GET /pets operation" is one.
  if (mentionedRefs(text).length > 0 && !ofMany.test(text)) return false
  const has = (...words: RegExp[]) => words.every((word) => word.test(text))
  return (
    has(destructive, document) ||
    has(destructive, all, operations) ||
    has(change, all, operations) ||
    has(allOperations)
  )
}
