// Thirty things that somebody says to the assistant on an ordinary morning, in three languages.

export type Spoken = 'en' | 'de' | 'ja'

/** By what each means. Those that say no more than yes or no never reach a model. */
export const turns = {
  addRepairs: {
    en: 'Add repairs: a list, and a way to create one',
    de: 'Füge Reparaturen hinzu: eine Liste, und wie man eine anlegt',
    ja: '修理を追加して。一覧と、新しく作る方法',
  },
  applyThat: { en: 'Yes, go ahead and apply that', de: 'Ja, mach das so', ja: 'それでお願いします' },
  getRepair: {
    en: 'Now one to get a repair by its id',
    de: 'Jetzt noch eine einzelne Reparatur über ihre id',
    ja: '次はidで修理をひとつ取得できるように',
  },
  looksGood: { en: 'looks good', de: 'Passt so, danke', ja: 'いいですね' },
  newestFirst: {
    en: 'GET /repairs should say "Newest first"',
    de: 'Bei GET /repairs soll "Newest first" stehen',
    ja: 'GET /repairs は "Newest first" と書いて',
  },
  takeIt: { en: 'apply it please', de: 'übernimm es', ja: '適用して' },
  cancel: {
    en: 'Now add a way to cancel an appointment',
    de: 'Jetzt soll man einen Termin absagen können',
    ja: '今度は予約をキャンセルできるようにして',
  },
  conflict: { en: 'What does 409 mean?', de: 'Was heißt 409?', ja: '409とは何ですか？' },
  doThat: { en: 'perfect, do that', de: 'Perfekt, mach das', ja: '完璧です、お願いします' },
  undo: { en: 'Undo that', de: 'Mach das rückgängig', ja: '元に戻して' },
  showAll: { en: 'Show me all endpoints', de: 'Zeig mir alle Endpunkte', ja: 'エンドポイントを全部見せて' },
  third: {
    en: 'Mark the third one as deprecated',
    de: 'Markiere den dritten als veraltet',
    ja: '3番目を非推奨にして',
  },
  fine: { en: 'ok', de: 'in Ordnung', ja: 'はい' },
  dark: { en: 'Switch to dark mode', de: 'Mach es bitte dunkel', ja: 'ダークモードにして' },
  goAhead: { en: 'go ahead', de: 'bestätigt', ja: '実行して' },
  customers: { en: 'Add customers, too', de: 'Kunden brauchen wir auch', ja: '顧客も追加して' },
  staff: { en: 'Only the staff', de: 'Nur das Personal', ja: 'スタッフだけ' },
  rename: {
    en: 'Yes, but call it /clients',
    de: 'Ja, aber nenn es /clients',
    ja: 'はい、でも /clients にして',
  },
  takeClients: { en: 'ok, apply it', de: 'Gut, übernehmen', ja: 'はい、適用してください' },
  mechanics: {
    en: 'Describe the list of mechanics better',
    de: 'Beschreibe die Liste der Mechaniker besser',
    ja: '整備士の一覧の説明を良くして',
  },
  great: { en: 'great, thanks', de: 'super, danke', ja: 'いいですね、ありがとう' },
  both: {
    en: 'Call the API "Bikes" and add POST /mechanics',
    de: 'Nenne die API "Bikes" und ergänze POST /mechanics',
    ja: 'APIの名前を "Bikes" にして、POST /mechanics を追加して',
  },
  bothPlease: { en: 'both please', de: 'beide bitte', ja: '両方お願いします' },
  oldName: { en: 'Put the old name back', de: 'Gib ihr den alten Namen zurück', ja: '前の名前に戻したい' },
  yes: { en: 'yes', de: 'ja', ja: 'ええ' },
  remove: {
    en: 'We no longer list appointments, remove that',
    de: 'Termine listen wir nicht mehr auf, entferne das',
    ja: '予約の一覧はもう要らないので消して',
  },
  sure: { en: 'sure', de: 'genau', ja: 'うん' },
  really: { en: 'yes, really', de: 'ja, einverstanden', ja: 'はい、大丈夫です' },
  tenant: {
    en: 'Set the variable tenant to south',
    de: 'Setze die Variable tenant auf south',
    ja: '変数 tenant を south にして',
  },
  noThanks: { en: 'no thanks', de: 'nein danke', ja: 'いいえ' },
} satisfies Record<string, Record<Spoken, string>>

/**
 * The keys of the table are the meanings, so a new turn extends this type and the test that lists
 * an outcome for each will not type-check until it has one. The order of the keys counts as well,
 * since the conversation is played from top to bottom. The lookup below compares whole sentences,
 * with capitals and punctuation, and the first match wins. A sentence must therefore not stand
 * under two meanings: "Passt so, danke" gives looksGood, and if a later entry had the same words,
 * it would never be found.
 */
export type Meaning = keyof typeof turns

/** Whoever reads a sentence knows what it means; all else has to stand in the request. */
export const meaningOf = (said: string): Meaning | undefined =>
  (Object.keys(turns) as Meaning[]).find((meaning) => Object.values(turns[meaning]).includes(said))
