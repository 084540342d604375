/** What an answer says to what waits. "act" is a yes that names the deed: a mere "ok" may mean something else. */
export type Answer = 'yes' | 'act' | 'no' | 'apply all' | 'reject all' | 'undo'

/**
 * "all" says how many are meant. Around an answer stands what changes nothing of it: politeness, and words for the thing
 * that is meant.
 */
export type Meaning = Answer | 'all' | 'around'

/** What people answer in the languages of the interface, in lower case. */
export const phrases: Record<string, Record<Meaning, string>> = {
  en: {
    yes: 'yes|yeah|yep|yup|sure|ok|okay|fine|good|great|perfect|nice|lovely|excellent|agreed|right|exactly|correct|lgtm|sounds good|looks good|look good|all good|all right|alright|works for me|that works|i like it|why not|👍|✅|👌',
    act: "apply|applied|accept|accepted|approve|approved|confirm|confirmed|go ahead|please do|do it|do that|do so|go for it|make it so|ship it|use it|use that|take it|save it|proceed|let's do it|let's go",
    no: "no|nope|nah|don't|dont|do not|cancel|cancelled|reject|rejected|decline|discard|drop it|forget it|never mind|abort|deny|stop|not now|👎",
    'apply all':
      'apply all|accept all|approve all|confirm all|yes to all|do it all|do them all|apply them all|apply everything|do both|apply both',
    all: 'all of them|both of them|both|all',
    'reject all': 'reject all|cancel all|deny all|no to all|discard all|none of them|neither',
    undo: 'undo|revert|take it back|take that back|roll it back|roll back|rollback|put it back|change it back|undo the last change',
    around:
      "please|pls|plz|thanks|thank you|thx|it|this|that|these|them|the|a|change|changes|proposal|patch|edit|and|then|now|so|just|me|is|that's|it's|very|really|for|looks|oh|well|to me",
  },
  'de-DE': {
    yes: 'ja|jawohl|jep|klar|gut|sehr gut|super|prima|perfekt|toll|genau|richtig|gern|gerne|einverstanden|in ordnung|passt|passt so|passt schon|sieht gut aus|gefällt mir|von mir aus|meinetwegen|alles gut|alles klar',
    act: 'anwenden|wende|übernehmen|übernimm|übernommen|bestätigt|bestätigen|bestätige|ausführen|mach|mach das|mach es|machen|leg los|nimm|nehmen wir|so machen|annehmen',
    no: 'nein|nee|nö|lieber nicht|bitte nicht|doch nicht|ablehnen|abgelehnt|abbrechen|brich ab|stopp|halt|anhalten|verwerfen|verwirf|lass es|lass das|vergiss es|nicht jetzt',
    'apply all':
      'alle anwenden|alles anwenden|alle übernehmen|alles übernehmen|übernimm alle|übernimm alles|übernimm beide|ja zu allem|ja alle|mach alles|bitte alle|bitte beide|bitte alles',
    all: 'beide|beides|alle|alles',
    'reject all':
      'alle ablehnen|alles ablehnen|alle verwerfen|alles verwerfen|nein zu allem|keinen davon|keine davon|keins davon',
    undo: 'rückgängig|mach es rückgängig|mach das rückgängig|rückgängig machen|nimm es zurück|nimm das zurück|zurücknehmen|zurücksetzen|mach es wieder weg',
    around:
      'bitte|danke|dankeschön|vielen dank|es|das|dies|diese|dieses|diesen|den|die|der|vorschlag|vorschläge|änderung|änderungen|und|dann|jetzt|so|mal|doch|einfach|an|ist|mir|sehr|na|wieder',
  },
  'fr-FR': {
    yes: "oui|ouais|ok|d'accord|parfait|très bien|bien|super|génial|exact|exactement|c'est bon|c'est parfait|ça marche|ça me va|ça me convient|bien sûr|volontiers|entendu",
    act: "appliquer|applique|appliquez|applique-la|applique-le|applique-les|vas-y|allez-y|confirmer|confirmé|confirme|accepter|accepte|j'accepte|fais-le|faites-le|valide|valider|validez",
    no: 'non|pas maintenant|annuler|annule|refuser|refuse|rejeter|rejette|laisse tomber|surtout pas|plutôt pas',
    'apply all':
      'tout appliquer|applique tout|appliquez tout|applique les deux|tout accepter|accepte tout|oui à tout',
    all: 'les deux|tous|toutes|tout',
    'reject all': 'tout refuser|tout rejeter|refuse tout|non à tout|aucun|aucune',
    undo: "annule la modification|annule le changement|annule la dernière modification|reviens en arrière|revenir en arrière|défais ça|défaire|rétablis l'ancienne version",
    around:
      "s'il te plaît|s'il vous plaît|stp|svp|merci|ça|cela|ce|cette|le|la|les|l'|changement|changements|modification|modifications|proposition|et|maintenant|alors|donc|très",
  },
  'es-ES': {
    yes: 'sí|si|vale|claro|perfecto|bien|muy bien|genial|estupendo|exacto|correcto|de acuerdo|está bien|me gusta|me parece bien|por supuesto',
    act: 'aplicar|aplica|aplícalo|aplícala|aplícalos|aplique|aceptar|acepta|acepto|confirmar|confirmado|confirmo|adelante|hazlo|hágalo|procede|úsalo',
    no: 'no|mejor no|ahora no|cancelar|cancela|rechazar|rechaza|rechazado|descartar|descarta|déjalo|olvídalo',
    'apply all':
      'aplicar todo|aplica todo|aplícalo todo|aplica los dos|aplica ambos|aceptar todo|acepta todo|sí a todo',
    all: 'todos|todo|ambos|los dos|las dos',
    'reject all': 'rechazar todo|rechaza todo|no a todo|ninguno|ninguna',
    undo: 'deshacer|deshaz|deshazlo|revertir|revierte|reviértelo|vuelve atrás|deja como estaba|déjalo como estaba',
    around:
      'por favor|gracias|muchas gracias|lo|la|los|las|el|esto|eso|esta|este|cambio|cambios|propuesta|y|ahora|entonces|así|muy|ya',
  },
  'it-IT': {
    yes: 'sì|si|va bene|certo|perfetto|bene|benissimo|ottimo|esatto|giusto|mi piace|mi va bene|d’accordo|volentieri',
    act: 'applica|applicare|applicala|applicalo|accetta|accetto|accettare|conferma|confermo|confermato|procedi|fallo|vai|vai pure|usalo',
    no: 'no|meglio di no|non ora|annulla|annullare|rifiuta|rifiutare|scarta|lascia stare|lascia perdere',
    'apply all': 'applica tutto|applica tutti|applica entrambi|accetta tutto|sì a tutto',
    all: 'tutti|tutto|entrambi|entrambe|tutte',
    'reject all': 'rifiuta tutto|rifiuta tutti|no a tutto|nessuno|nessuna',
    undo: 'annulla la modifica|annulla le modifiche|annulla l’ultima modifica|ripristina|torna indietro|rimetti com’era',
    around:
      'per favore|per piacere|grazie|lo|la|li|le|il|questo|questa|quello|modifica|modifiche|proposta|e|ora|allora|così|molto',
  },
  'pt-BR': {
    yes: 'sim|claro|certo|perfeito|ótimo|bom|muito bom|beleza|tudo bem|está bom|tá bom|pode ser|isso mesmo|exato|gostei|combinado|concordo',
    act: 'aplicar|aplique|aplica|pode aplicar|aceitar|aceite|aceito|confirmar|confirmado|confirmo|confirma|faça|faça isso|pode fazer|vá em frente|prossiga|use|manda ver',
    no: 'não|nao|melhor não|agora não|cancelar|cancele|cancela|recusar|recuse|rejeitar|rejeite|descartar|descarte|deixa pra lá|esquece',
    'apply all': 'aplicar tudo|aplique tudo|aplica tudo|aplicar todos|aceitar tudo|aceite tudo|sim para tudo',
    all: 'todos|tudo|ambos|os dois|as duas',
    'reject all': 'rejeitar tudo|rejeite tudo|recusar tudo|recuse tudo|não para tudo|nenhum|nenhuma',
    undo: 'desfazer|desfaça|desfaz|reverter|reverta|volte atrás|volta atrás|volta como estava|deixe como estava',
    around:
      'por favor|obrigado|obrigada|valeu|isso|isto|esta|este|o|a|os|as|mudança|mudanças|alteração|alterações|proposta|e|agora|então|muito',
  },
  'ru-RU': {
    yes: 'да|ага|хорошо|ладно|отлично|супер|прекрасно|идеально|верно|правильно|точно|согласен|согласна|годится|подходит|мне нравится|всё хорошо|ок|окей|конечно',
    act: 'примени|применить|применяй|применяем|примените|прими|принять|принимаю|подтверждаю|подтвердить|подтверди|выполнить|выполни|сделай|сделай так|сделайте|давай|делай|вперёд',
    no: 'нет|не надо|не нужно|не сейчас|лучше не надо|отмена|отмени|отклонить|отклони|отклоняю|оставь',
    'apply all':
      'применить всё|применить все|примени всё|примени все|примени оба|принять всё|принять все|прими все',
    all: 'все|всё|оба|обе',
    'reject all': 'отклонить всё|отклонить все|отклони всё|отклони все|отменить всё|ни одного|ни одно',
    undo: 'откати|откатить|верни|верни как было|верни обратно|отмени изменение|отмени последнее изменение|отменить изменение',
    around:
      'пожалуйста|спасибо|это|эти|этот|его|их|изменения|изменение|предложение|и|тогда|теперь|так|очень|ну|мне',
  },
  'tr-TR': {
    yes: 'evet|olur|tamam|tamamdır|peki|güzel|iyi|harika|mükemmel|süper|doğru|aynen|uygun|iyi görünüyor|güzel görünüyor|beğendim|kabul',
    act: 'uygula|uygulayın|uygulayabilirsin|onayla|onaylıyorum|onaylandı|kabul et|kabul ediyorum|yap|hadi yap|kullan',
    no: 'hayır|yok|olmaz|istemiyorum|şimdi değil|iptal|iptal et|reddet|reddediyorum|vazgeç|boş ver|gerek yok',
    'apply all': 'hepsini uygula|tümünü uygula|ikisini de uygula|hepsini onayla|tümünü onayla',
    all: 'hepsi|tümü|ikisi de|hepsini|ikisini de',
    'reject all': 'hepsini reddet|tümünü reddet|hiçbiri|hiçbirini',
    undo: 'geri al|geri alın|eski haline getir|eski hâline getir|değişikliği geri al',
    around:
      'lütfen|teşekkürler|teşekkür ederim|sağ ol|bunu|şunu|onu|bu|değişikliği|değişiklikleri|öneriyi|ve|o zaman|şimdi|böyle|çok',
  },
  'vi-VN': {
    yes: 'có|vâng|dạ|ừ|được|được rồi|tốt|rất tốt|tuyệt|tuyệt vời|hoàn hảo|đúng|đúng rồi|đồng ý|ổn|ổn rồi|trông ổn',
    act: 'áp dụng|xác nhận|chấp nhận|cứ làm đi|làm đi|làm vậy đi|tiến hành|thực hiện|dùng đi',
    no: 'không|không cần|thôi|để sau|hủy|huỷ|từ chối|bỏ đi|bỏ qua|đừng',
    'apply all': 'áp dụng tất cả|áp dụng hết|áp dụng cả hai|đồng ý tất cả|chấp nhận tất cả',
    all: 'tất cả|cả hai',
    'reject all': 'từ chối tất cả|từ chối hết|hủy tất cả|bỏ hết',
    undo: 'hoàn tác|khôi phục lại|trả lại như cũ|quay lại như cũ',
    around: 'làm ơn|cảm ơn|vui lòng|hãy|nó|này|đó|đi|thay đổi|đề xuất|và|vậy|giờ|nhé|ạ|giúp tôi',
  },
  'id-ID': {
    yes: 'ya|iya|oke|baik|baiklah|bagus|sempurna|mantap|benar|betul|setuju|boleh|cocok|kelihatannya bagus|tentu',
    act: 'terapkan|terima|konfirmasi|jalankan|lakukan|silakan|gunakan|pakai|kerjakan',
    no: 'tidak|nggak|enggak|jangan|batal|batalkan|tolak|lupakan|nanti saja|tidak usah',
    'apply all': 'terapkan semua|terapkan semuanya|terapkan keduanya|setujui semua|terima semua',
    all: 'semua|semuanya|keduanya',
    'reject all': 'tolak semua|tolak semuanya|batalkan semua',
    undo: 'urungkan|batalkan perubahan|batalkan perubahan itu|kembalikan|kembalikan seperti semula',
    around:
      'tolong|terima kasih|makasih|itu|ini|saja|perubahan|usulan|usul|dan|lalu|sekarang|kalau begitu|sangat',
  },
  'hi-IN': {
    yes: 'हाँ|हां|जी|जी हाँ|जी हां|ठीक है|ठीक|अच्छा|अच्छा है|बहुत अच्छा|बढ़िया|बढ़िया है|सही|सही है|बिल्कुल|मंज़ूर है|परफ़ेक्ट',
    act: 'लागू करें|लागू करो|लागू कर दो|लागू कर दीजिए|पुष्टि करें|स्वीकार करें|कर दो|कर दीजिए|करें|चलाएँ|आगे बढ़ें|आगे बढ़ो',
    no: 'नहीं|जी नहीं|मत करो|मत करें|रहने दो|रहने दें|रद्द करें|रद्द करो|अस्वीकार करें|अभी नहीं',
    'apply all': 'सभी लागू करें|सब लागू करें|सब लागू करो|दोनों लागू करें|सभी स्वीकार करें',
    all: 'सभी|सब|दोनों',
    'reject all': 'सभी अस्वीकार करें|सब अस्वीकार करें|सभी रद्द करें|कोई नहीं',
    undo: 'पूर्ववत करें|पूर्ववत करो|वापस लो|वापस लें|पहले जैसा करें|पहले जैसा कर दो',
    around: 'कृपया|धन्यवाद|शुक्रिया|इसे|उसे|यह|ये|वह|बदलाव|प्रस्ताव|और|तो|अब|को|है',
  },
  'ar-SA': {
    yes: 'نعم|أجل|ايوه|حسنا|حسنًا|تمام|جيد|جيد جدا|ممتاز|رائع|مثالي|صحيح|بالضبط|موافق|موافقة|يبدو جيدا|يبدو جيدًا|مناسب|طيب',
    act: 'طبق|طبّق|طبقه|طبّقه|طبقها|طبّقها|تطبيق|نفذ|نفّذ|نفذه|نفّذه|أؤكد|أكد|تأكيد|اقبل|أقبل|افعل ذلك|افعلها|تفضل|استخدمه',
    no: 'لا|كلا|ليس الآن|إلغاء|ألغ|رفض|ارفض|ارفضه|دعك منه|لا داعي|توقف',
    'apply all': 'طبق الكل|طبّق الكل|تطبيق الكل|طبق كلاهما|اقبل الكل',
    all: 'الكل|كلاهما|كلها|جميعها',
    'reject all': 'ارفض الكل|رفض الكل|إلغاء الكل|لا شيء منها',
    undo: 'تراجع|تراجع عن ذلك|تراجع عن التغيير|أعده كما كان|أعدها كما كانت|استرجع',
    around:
      'من فضلك|لو سمحت|رجاء|رجاءً|شكرا|شكرًا|هذا|هذه|ذلك|التغيير|التغييرات|المقترح|الاقتراح|و|إذن|الآن|جدا|جدًا',
  },
  'ja-JP': {
    yes: 'はい|ええ|うん|いいです|いいですね|いいですよ|いいね|良いです|良さそうです|良さそう|よさそうです|よさそう|大丈夫です|大丈夫|問題ありません|完璧です|完璧|了解です|了解|わかりました|オーケー|承知しました|賛成です|その通りです',
    act: 'お願いします|お願い|頼みます|適用|適用して|適用します|適用で|反映して|反映|実行|実行して|進めて|進めましょう|やって|承認します|承認|確認しました|使って',
    no: 'いいえ|いえ|いや|やめて|やめます|やめておきます|キャンセル|却下|却下して|拒否|結構です|不要です|今はいいです',
    'apply all':
      'すべて適用|全て適用|全部適用|すべて適用して|全て適用して|全部適用して|両方適用して|両方適用',
    all: 'すべて|全部|両方',
    'reject all': 'すべて却下|全て却下|全部却下|すべて拒否|全部やめて|どちらも不要です',
    undo: '元に戻して|元に戻す|戻して|取り消して|取り消し|変更を取り消して|さっきの変更を戻して',
    around:
      'ください|下さい|ありがとう|ありがとうございます|それ|これ|その|この|を|で|は|に|も|の|変更|提案|では|じゃあ|とても|まま|案',
  },
  'ko-KR': {
    yes: '네|예|응|좋아|좋아요|좋습니다|좋네요|괜찮아요|괜찮네요|완벽해|완벽해요|완벽합니다|맞아요|맞습니다|그래|그래요|알겠습니다|오케이|동의합니다|마음에 들어요',
    act: '적용|적용해|적용해줘|적용해주세요|적용하세요|승인|승인합니다|확인|확인했습니다|실행|실행해|실행해줘|진행해|진행해줘|진행해주세요|진행하세요|해줘|해주세요|그렇게 해주세요|부탁해|부탁해요|부탁합니다|부탁드립니다|반영해줘|반영해주세요',
    no: '아니|아니요|아니오|아뇨|싫어요|취소|취소해|취소해줘|거절|거절해|거절합니다|하지 마|하지 마세요|됐어요|그만',
    'apply all':
      '모두 적용|전부 적용|모두 적용해|모두 적용해줘|전부 적용해줘|모두 적용해주세요|둘 다 적용해줘',
    all: '모두|전부|둘 다',
    'reject all': '모두 거절|모두 취소|전부 거절|전부 취소|모두 거절해줘',
    undo: '되돌려|되돌려줘|되돌려주세요|되돌리기|원래대로|원래대로 해줘|원래대로 돌려줘|실행 취소',
    around:
      '감사합니다|고마워|고마워요|이거|그거|이것|그것|이|그|을|를|은|는|변경|변경사항|제안|으로|로|주세요|줘|그럼|이제|아주|정말',
  },
  'zh-CN': {
    yes: '好的|好吧|好|没问题|就这样|就这么办|可以|可以的|行|行吧|对|对的|是|是的|嗯|恩|中|不错|很好|太好了|完美|挺好|看起来不错|看着不错|同意',
    act: '应用|确认|确定|批准|执行|放行|采用|接受|照做|照办|就用这个|就用它|去做吧|开始吧',
    no: '不|不要|先不要|暂不|不可以|不行|不必|不好|不是|不用|不用了|没|没有|算了|取消|拒绝|否决|停止|别|别了',
    'apply all':
      '全部应用|应用全部|全部接受|接受全部|全部同意|全部确认|全部确定|全部批准|都同意|都应用|都确定|都确认|都批准|全都应用|全都同意|全都确认|都要|两个都要',
    all: '全部',
    'reject all':
      '全部拒绝|拒绝全部|全部取消|取消全部|全部否决|否决全部|都拒绝|都取消|都否决|全都不要|全部不要|都不要',
    undo: '撤销|撤回|还原|恢复原样|改回去|改回来|撤销修改|撤销更改|恢复',
    around:
      '请|谢谢|吧|啊|呀|哦|噢|喔|哈|呢|嘛|啦|了|的|这个|这些|那个|它|把|更改|修改|提案|建议|那就|就|那|刚才|我|觉得',
  },
  'zh-TW': {
    yes: '好的|好|沒問題|可以|行|對的|對|是|是的|嗯|不錯|很好|太好了|完美|看起來不錯|同意|就這樣|就這麼辦',
    act: '套用|確認|確定|核准|執行|放行|採用|接受|照做|照辦|就用這個|開始吧',
    no: '不|不要|先不要|不可以|不行|不必|不好|不是|不用|不用了|沒有|算了|取消|拒絕|否決|停止|別',
    'apply all':
      '全部套用|套用全部|全部接受|全部同意|全部確認|全部確定|都套用|都確定|都確認|都同意|都要|兩個都要',
    all: '全部',
    'reject all': '全部拒絕|拒絕全部|全部取消|都拒絕|都取消|全部不要|都不要',
    undo: '撤銷|復原|還原|恢復原樣|改回去|改回來|取消變更|恢復',
    around:
      '請|謝謝|吧|啊|呀|喔|呢|嘛|啦|了|的|這個|這些|那個|它|把|變更|修改|提案|建議|那就|就|那|剛才|我|覺得',
  },
}
