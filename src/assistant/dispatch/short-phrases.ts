export type ShortReply = 'apply all' | 'reject all' | 'yes' | 'no'

/** What people say in politeness around it. */
export const politeness = [
  'please|pls|plz|thanks|thank you|thx|[吧啊呀哦噢喔哈呢嘛啦请請]|谢谢|謝謝',
  "bitte|danke|por favor|gracias|s'il te plaît|s'il vous plaît|merci|per favore|grazie|obrigado|obrigada",
  'お願いします|ありがとう|ください|감사합니다|고마워요?|부탁해요?|пожалуйста|спасибо|lütfen|teşekkürler',
  'làm ơn|cảm ơn|tolong|terima kasih|कृपया|धन्यवाद|من فضلك|شكرا',
].join('|')

/** Whole answers, in the languages of the interface. */
export const phrases: Record<ShortReply, string> = {
  'apply all': [
    'apply all|accept all|approve all|confirm all|yes to all|all good',
    'do it all|do them all|apply them all|apply everything|do both|apply both|all of them|both of them|both',
    '全部应用|应用全部|全部接受|接受全部|全部同意|全部确认|全部确定|全部批准|都同意|都应用|都确定|都确认|都批准|全都应用|全都同意|全都确认',
    '全部套用|套用全部|全部確認|全部確定|都套用|都確定|都確認',
    'alle anwenden|alles anwenden|alle übernehmen|alles übernehmen|ja zu allem|ja,? alle|mach alles|beide|beides',
    'aplicar todo|aplica todo|aceptar todo|sí a todo|tout appliquer|applique tout|tout accepter|oui à tout',
    'applica tutto|accetta tutto|sì a tutto|aplicar tudo|aceitar tudo|sim para tudo',
    'すべて適用|全て適用|全部適用|すべて適用して|모두 적용|전부 적용|모두 적용해|모두 적용해줘',
    'применить вс[её]|примени вс[её]|принять вс[её]|hepsini uygula|tümünü uygula|hepsini onayla',
    'áp dụng tất cả|đồng ý tất cả|terapkan semua|setujui semua|सभी लागू करें|सब लागू करें|طبق الكل|تطبيق الكل',
  ].join('|'),
  'reject all': [
    'reject all|cancel all|deny all|no to all',
    '全部拒绝|拒绝全部|全部取消|取消全部|全部否决|否决全部|都拒绝|都取消|都否决|全都不要|全部不要|都不要|全部拒絕|拒絕全部|都拒絕',
    'alle ablehnen|alles ablehnen|nein zu allem|rechazar todo|no a todo|tout refuser|tout rejeter|non à tout',
    'rifiuta tutto|no a tutto|rejeitar tudo|recusar tudo|não para tudo|すべて却下|全部却下|すべて拒否|모두 거절|모두 취소',
    'отклонить вс[её]|отменить вс[её]|hepsini reddet|tümünü reddet|từ chối tất cả|tolak semua|सभी अस्वीकार करें|ارفض الكل|رفض الكل',
  ].join('|'),
  yes: [
    'sounds good|that works|go ahead|please do|do it|lgtm|confirmed|confirm|approved|approve|accepted|accept|applied|apply|yeah|yep|yup|yes|sure|okay|ok',
    '好的|好吧|没问题|就这样|就这么办|确认|确定|同意|批准|应用|执行|可以|行吧|行|对的|对|是的|嗯|恩|中|好|是',
    '沒問題|確認|確定|套用|執行|對的|對',
    'ja|jawohl|gerne?|einverstanden|in ordnung|passt|genau|mach das|mach es|anwenden|übernehmen',
    "sí|si|claro|vale|de acuerdo|adelante|hazlo|aplicar|aplícalo|oui|d'accord|vas-y|allez-y|c'est bon|appliquer",
    'sì|va bene|certo|procedi|applica|sim|tudo bem|pode ser|pode aplicar|oke',
    'はい|ええ|うん|いいです|いいですよ|了解|了解です|適用|適用して|네|예|응|좋아요?|그래요?|적용|적용해|적용해줘',
    'да|хорошо|ладно|давай|согласен|согласна|применить|примени|evet|olur|tamam|uygula',
    'có|vâng|dạ|được|đồng ý|áp dụng|ya|iya|baik|setuju|terapkan|जी हाँ|जी|हाँ|हां|ठीक है|लागू करें|نعم|أجل|حسنا|موافق|طبق',
  ].join('|'),
  no: [
    "don't|dont|do not|cancel it|cancelled|cancel|rejected|reject|decline|abort|deny|stop|nope|nah|no",
    '先不要|暂不|不要|不可以|不行|不必|不好|不是|没有|算了|取消|拒绝|否决|停止|别了|别|没|不|拒絕|否決|沒有',
    'nein|nee|lieber nicht|ablehnen|abbrechen|cancelar|rechazar|mejor no|non|annuler|refuser|rejeter',
    'annulla|rifiuta|não|nao|recusar|rejeitar|いいえ|いえ|やめて|キャンセル|却下|拒否|아니요|아니|아뇨|취소|거절',
    'нет|не надо|отмена|отклонить|hayır|iptal|reddet|olmaz|không|hủy|từ chối|tidak|jangan|batal|tolak',
    'जी नहीं|नहीं|रद्द करें|لا|إلغاء|رفض|ارفض',
  ].join('|'),
}

/** Lets a tool run: a mere "ok" may mean something else. */
export const toolPhrases = [
  'go ahead|please do|do it|confirmed|confirm|approved|approve|accepted|accept|applied|apply',
  '确认|确定|同意|批准|应用|执行|放行|確認|確定|執行',
  'bestätigt|bestätigen|ausführen|mach das|mach es|confirmar|confirmado|adelante|hazlo|confirmer|confirmé|vas-y|allez-y',
  'conferma|confermo|procedi|確認しました|実行|実行して|실행|실행해|подтверждаю|выполнить|onayla|onaylıyorum',
  'xác nhận|konfirmasi|jalankan|पुष्टि करें|चलाएँ|أؤكد|تأكيد|نفذ',
].join('|')
