// What people say who want to know what the assistant can do, in the two languages in which they were seen to ask.

const around = '[\\s，,。.!！?？~嘛吧啊呀]'
const help = new RegExp(
  `^(?:${around}|please|pls|请)*(?:help|帮助|菜单|menu|capabilities|功能)${around}*$`,
  'i',
)

const questions = new RegExp(
  [
    'what can (?:you|i) do|what do you do|what can you help|what are you able',
    '(?:what are )?your (?:features|capabilities)|list (?:the |your )?(?:features|capabilities)',
    'show me (?:what|around|the menu)|help me (?:get )?started|give me (?:an? )?overview',
    'how (?:do|can) i use (?:you|this|korrindal)',
    '你能做什么|你会做什么|你会什么|你能帮我?做什么|你能提供什么|可以做什么|能做什么|会做什么|会些什么',
    '有哪些?功能|有什么功能|哪些功能|功能介绍|功能列表|功能菜单|怎么使用|如何使用|怎样使用|怎么用',
    '介绍一下(?:你|功能|自己)|你是谁',
  ].join('|'),
  'i',
)

const greeting =
  /^\s*(?:hi+|hello|hey+|yo|howdy|good (?:morning|afternoon|evening)|嗨|哈喽|你好|您好|在吗|在么|在不在)[\s!！。.~?？呀啊哦]*$/i

const plain = (text: string): string => text.trim().normalize('NFKC')

export const isHelpRequest = (text: string): boolean => help.test(plain(text)) || questions.test(plain(text))

export const isGreeting = (text: string): boolean => greeting.test(plain(text))
