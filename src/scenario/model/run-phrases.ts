/**
 * How people ask for a test to be run, as pieces of regular expressions in lower case. A sentence is understood only if
 * nothing of it is left over: whatever is missing here costs a question, and whatever is wrong here sends requests.
 */
export interface RunPhrases {
  /** These put no blanks between words. */
  isUnspaced?: true
  /** Asks for a run by itself. */
  run: string
  /** Asks for one where a test is named: other things begin, too. */
  start: string
  test: string
  /** Whatever was spoken of last. */
  it: string
  /** How often, with # for the number. */
  times: string
  /** Those that are written as words, by what they say. */
  numbers: Record<string, number>
  goOn: string
  halt: string
  hold: string
  /** What stands before the name of a server, and after it. */
  at: string
  server: string
  /** Turns a server into one that is not meant. */
  not: string
  /** What follows says how the run is to be another. */
  limits: string
  /** Begins one more wish. */
  and: string
  /** Begins what limits the wish before. */
  but: string
  /** Changes nothing. */
  around: string
}

const trouble =
  "(?: (?:any|an|a|the|there|there's|is|are|it|something|anything|one|first|step|test|all|every|each))*? (?:errors?|failures?|fails?|(?:failing|failed) steps?)"
const fehler =
  '(?: (?:einem?|einen|dem|den|der|die|ersten?|jedem|allen|ein|schritt|test|etwas))*? (?:fehlern?|fehlschl(?:ag|ägen?|ägt)|schief ?geht|fehlschlägt)'

export const runPhrases: RunPhrases[] = [
  {
    run: "# runs|run|rerun|re-run|retry|test (?:it|this|them)|let'?s test",
    start: 'start|begin|repeat|execute|perform|launch|go ahead with',
    test: 'tests?|scenarios?|flow|plan',
    it: 'it|this|them|everything',
    times: '# ?(?:x|times?|iterations|loops)|loop(?: it| this)? #(?: times)?|once|twice',
    numbers: { once: 1, twice: 2, two: 2, three: 3, four: 4, five: 5, ten: 10 },
    goOn: `(?:when|if)${trouble},? (?:don'?t stop|do not stop|continue|go on|keep going)|(?:continue|proceed|keep going|carry on|go on) (?:on|despite|past|through|after|when|if|even if)${trouble}|(?:don'?t|do not|never) stop(?: it)?(?: (?:on|at|when|if|after)${trouble})?|ignore(?: (?:the|all|any))* (?:errors?|failures?|failings?)`,
    halt: `(?:when|if)${trouble},? (?:stop|halt)|(?:stop|halt)(?: it| this)? (?:on|at|after|when|if|as soon as)${trouble}`,
    hold: "(?:don'?t|do not|never) (?:run|execute|start)(?: it| this| them| the test| anything)?(?: yet| now)?|not yet",
    at: '(?:on|against|at|in|to|with|using|via)(?: (?:the|our|my))?',
    server: 'server|environment|system',
    not: 'not|never',
    limits:
      "without|except|excluding|skip|skipping|leave|omit|keep|not|no|don'?t|do not|unless|if|when|once|only|just|until|till|while|with|for|from|up|to|on|in|at|against|after|before|as|instead|using|minus|tomorrow|later",
    and: 'and then|and|then|so',
    but: 'but|only|though',
    around:
      "no(?=,)|nope|please|pls|now|right now|again|ok|okay|yes|yeah|sure|great|thanks|thank you|just|can you|could you|would you|will you|let'?s|i want to|i want you to|i'd like you to|i'd like to|go ahead and|the|that|my|our|all|whole|entire|current|existing|active|latest|same|prepared|once more|one more time|at once|immediately|for me|well",
  },
  {
    run: 'führ(?:e|en)?|ausführen|ausgeführt|teste? (?:es|ihn|sie|das)|lauf(?:en)?',
    start: 'starte?n?|beginne?n?|wiederhole?n?',
    test: 'tests?|testlauf|szenario|szenarien|ablauf|plan',
    it: 'es|ihn|sie|alles',
    times: '#[- ]?(?:mal|durchläufe|durchgänge)',
    numbers: { ein: 1, zwei: 2, drei: 3, vier: 4, fünf: 5, zehn: 10 },
    goOn: `(?:mach|lauf|fahr)e? (?:bei|trotz|nach)${fehler} weiter|(?:halte?|stoppe?|brich)(?: (?:bei|nach|wenn)${fehler})? nicht (?:an|ab)|stoppe? nicht(?: (?:bei|nach|wenn)${fehler})?|ignoriere?(?: (?:die|alle))? fehler`,
    halt: `(?:halte?|stoppe?|brich) (?:bei|nach|wenn)${fehler}(?: (?:an|ab))?`,
    hold: '(?:noch )?nicht (?:starten|ausführen|laufen lassen)|noch nicht|(?:führe?|starte?)(?: (?:es|ihn|das|den test))? nicht(?: aus)?',
    at: '(?:auf|gegen|an|in|im|bei|mit|am)(?: (?:dem|der|den|das|unserem|unserer|meinem))?',
    server: '-?server|-?umgebung|-?system',
    not: 'nicht',
    limits:
      'ohne|außer|ausser|nicht|kein(?:e|en)?|nur|bis|falls|wenn|sobald|erst|während|mit|für|ab|auf|gegen|in|im|bei|an|am|nach|vor|statt|lass|überspringe?|morgen|später',
    and: 'und dann|und|dann',
    but: 'aber|jedoch|nur',
    around:
      'nein|bitte|jetzt|nochmals?|noch ?mal|noch einmal|erneut|wieder|ok|okay|ja|gut|danke|mal|doch|gleich|sofort|kannst du|könntest du|können sie|den|der|die|das|aus|durch|lass|lasse|ganzen?|aktuellen?|letzten?|selben?|einfach|los',
  },
  {
    run: 'relance[rz]?(?:-l[ea]s?)?|répète[rz]?(?:-l[ea]s?)?|rejoue[rz]?(?:-l[ea]s?)?|teste(?:-l[ea]s?| ça)|exécute[rz]?(?:-l[ea]s?)?|lance[rz]?-l[ea]s?',
    start: 'lance[rz]?|démarre[rz]?|commence[rz]?',
    test: 'tests?|scénarios?|plan',
    it: 'ça|cela|tout',
    times: '# fois',
    numbers: { une: 1, deux: 2, trois: 3, quatre: 4, cinq: 5, dix: 10 },
    goOn: "continue[rz]? (?:malgré|après|en cas d)[’' ]?(?:les |une )?(?:erreurs?|échecs?)|ignore[rz]? les (?:erreurs|échecs)",
    halt: "arrête[rz]?(?:-toi|-l[ea])? (?:à|après|en cas d)[’' ]?(?:la première |une )?(?:erreur|échec)",
    hold: "ne l[ea] lance pas|pas encore|n'exécute pas",
    at: '(?:sur|contre|en|dans|avec)(?: (?:le|la|notre|mon))?',
    server: 'serveur|environnement|système',
    not: 'pas',
    limits:
      'sans|sauf|excepté|pas|seulement|uniquement|si|quand|dès|jusque?|pendant|avec|pour|sur|contre|en|dans|à|après|avant|demain|plus tard|saute|garde',
    and: 'et puis|et|puis|ensuite',
    but: 'mais',
    around:
      "non|s'il te plaît|s'il vous plaît|stp|svp|maintenant|encore une fois|encore|à nouveau|ok|oui|d'accord|merci|peux-tu|pouvez-vous|tu peux|vous pouvez|le|la|les|l'|ce|cette|de nouveau|tout de suite",
  },
  {
    run: 'ejecút(?:alo|ala|elo)|ejecuta(?:r|rlo|rla)?|ejecute|repit(?:e|elo|ela)|repítel[oa]|córrel[oa]|pruébal[oa]|lánzal[oa]',
    start: 'lanza(?:r)?|inicia(?:r)?|empieza|corre(?:r)?',
    test: 'pruebas?|tests?|escenarios?|plan',
    it: 'todo|eso|esto',
    times: '# (?:veces|vez)',
    numbers: { una: 1, dos: 2, tres: 3, cuatro: 4, cinco: 5, diez: 10 },
    goOn: '(?:continúa|sigue) (?:aunque (?:haya|falle)|tras|después de|a pesar de)(?: (?:un|los|algún))?(?: (?:errores|error|fallos?))?|ignora los (?:errores|fallos)|no (?:pares|te detengas)',
    halt: '(?:para|detente|detén(?:te|lo)) (?:al|en el|tras el|con el)(?: primer)? (?:error|fallo)',
    hold: 'no l[oa] ejecutes(?: todavía| aún)?|todavía no|aún no',
    at: '(?:en|contra|sobre|con)(?: (?:el|la|nuestro|mi))?',
    server: 'servidor|entorno|sistema',
    not: 'no',
    limits:
      'sin|salvo|excepto|menos|no|solo|sólo|solamente|si|cuando|hasta|mientras|con|para|en|contra|sobre|desde|después|antes|mañana|luego|sáltate|deja',
    and: 'y luego|y|luego|entonces',
    but: 'pero',
    around:
      'no(?=,)|por favor|ahora|otra vez|de nuevo|una vez más|vale|ok|sí|gracias|puedes|podrías|puede|el|la|los|las|lo|ya|mismo',
  },
  {
    isUnspaced: true,
    run: '(?:重新?|再)?(?:执行|运行|跑)|執行|重[跑測测]|重复|重複|开始(?:测试|执行|运行|跑)|開始(?:測試|執行)|测一下|測一下',
    start: '启动|啟動|开始|開始',
    test: '(?:api|接口)?(?:测试|測試)|场景|場景|流程|用例|计划|計[劃畫]|接口|api',
    it: '它们?|它們|全部|所有',
    times: '(?:循环|循環)?# ?[次遍轮輪](?:循环|重复)?',
    numbers: chineseNumbers(),
    goOn: '(?:(?:如果|要是)?(?:遇到?|测试|步骤|有)?(?:错误|失败|报错|异常|出错)(?:时|后|了|的话)?(?:也|仍|就)?)?(?:不要|不用|无需|别)停(?:止|下来?)?(?:执行|运行|测试)?|(?:(?:遇到?|测试|步骤|有)?(?:错误|失败|报错|异常)|出错)(?:时|后|了)?(?:也|仍|继续)(?:要|然|继续|执行|运行|跑|测试)*|继续执行|忽略(?:所有)?(?:错误|失败)',
    halt: '(?:遇到?(?:错误|失败|报错|异常)|出错|失败)(?:时|后|了)?[就则]?(?:马上|立即)?停(?:止|下来?)?',
    hold: '(?:先|暂时|现在)?(?:不要|别|不必|无需|不|不用)(?:立即|马上|现在)?(?:运行|执行|启动|跑)',
    at: '[在到用对對去往]',
    server: '服务器|伺服器|环境|環境|上面?|里|中|下',
    not: '不要|不|别',
    limits: '除了|只|如果|要是|不要|别|不|跳过|略过|没有|等|当|直到|明天|稍后|保留|留|在|到|用|对|把|将|以',
    and: '然后|接着|并且?',
    but: '但是?|不过|可是',
    around:
      '好的?|行|可以|请|請|麻烦|帮我|幫我|给我|你|能不能|能|我[要想]|现在|現在|马上|立即|直接|去|来|先|再|重新|把|将|这个|這個|这些|该|此|当前|一下|下|吧|了|吗|看看|谢谢|再[来次]?一[次遍]|一[次遍]|循环|循環|的',
  },
]

/** Without 一: "run it once" mostly means now. */
function chineseNumbers(): Record<string, number> {
  const digits = ['', ...'一二三四五六七八九']
  const upTo99 = Array.from({ length: 98 }, (_, index) => index + 2).flatMap((number) => {
    const [tens, units] = [Math.floor(number / 10), number % 10]
    const written = (tens ? `${digits[tens]}十` : '') + digits[units]
    return [written, ...(tens === 1 ? [written.slice(1)] : [])].map((word) => [word, number] as const)
  })
  return { ...Object.fromEntries(upTo99), 两: 2, 兩: 2 }
}
