// What people say who want to know what the assistant can do, in the two languages in which they were seen to ask.

// Each counts only as the whole message: "It answers 401. What can I do?" is a question for the model.
const marks = '[\\s，,。.!！?？~嘛吧啊呀呢]'
const whole = (...phrases: string[]) =>
  new RegExp(
    `^(?:${marks}|(?:hi|hello|hey|ok|okay|so|and|please|pls)\\b|请问?|你好|您好|那么?)*(?:${phrases.join('|')})(?:${marks}|(?:for me|here|exactly|please|pls|korrindal)\\b)*$`,
    'i',
  )

const help = whole('help|帮助|菜单|menu|capabilities|功能')

const questions = whole(
  'what can (?:you|i) do(?: with (?:you|this|it))?|what do you do|what can you help(?: me)?(?: with)?',
  'what are you able(?: to do)?|(?:(?:what are|list|show(?: me)?) )?(?:the |your )?(?:features|capabilities)',
  'show me (?:what you can do|around|the menu)|help me (?:get )?started|give me (?:an? )?overview',
  'how (?:do|can) i use (?:you|this|korrindal)',
  '你(?:都|还)?能做什么|你会做什么|你会什么|你能帮我?做什么|你能提供什么|可以做什么|能做什么|会做什么|会些什么',
  '你?有哪些?功能|你?有什么功能|哪些功能|功能介绍|功能列表|功能菜单|怎么使用|如何使用|怎样使用|怎么用',
  '介绍一下(?:你自己|你的功能|你|功能|自己)|你是谁',
)

const greeting =
  /^\s*(?:hi+|hello|hey+|yo|howdy|good (?:morning|afternoon|evening)|嗨|哈喽|你好|您好|在吗|在么|在不在)[\s!！。.~?？呀啊哦]*$/i

const plain = (text: string): string => text.trim().normalize('NFKC')

export const isHelpRequest = (text: string): boolean => help.test(plain(text)) || questions.test(plain(text))

export const isGreeting = (text: string): boolean => greeting.test(plain(text))
