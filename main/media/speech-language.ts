/** In which language a text is read aloud. */

const WRITINGS: [letters: RegExp, language: string][] = [
  [/[\p{Script=Hiragana}\p{Script=Katakana}]/gu, 'ja-JP'],
  [/\p{Script=Han}/gu, 'cmn-CN'],
  [/\p{Script=Hangul}/gu, 'ko-KR'],
  [/\p{Script=Cyrillic}/gu, 'ru-RU'],
  [/\p{Script=Greek}/gu, 'el-GR'],
  [/\p{Script=Arabic}/gu, 'ar-XA'],
  [/\p{Script=Hebrew}/gu, 'he-IL'],
  [/\p{Script=Devanagari}/gu, 'hi-IN'],
  [/\p{Script=Thai}/gu, 'th-TH'],
]
/** English words and names stand in texts of every language. */
const MIN_SHARE = 1 / 3

/** A word that several of them have stands with each, or the others would lose to English. */
const COMMON_WORDS = {
  'en-US': 'the and of to is that it you for with are this be have your i no not in on do was',
  'de-DE': 'der die das und ist nicht ein eine zu mit auf für sich sie den in was ich du es',
  'fr-FR': 'le les et est une pour avec ne pas des du dans vous sur qui on',
  'es-ES': 'el los las y es una por con para no se del su lo más hay está en tengo puedo gracias',
  'it-IT': 'il gli e è una per con non si del della che di sono più i in',
  'pt-BR': 'o os as e é uma por com para não se do da em mais no',
  'nl-NL': 'het een en is van voor niet met op dat te zijn je ook aan in was ik',
  'pl-PL': 'i w na nie się to z że jest do jak są lub dla od',
  'tr-TR': 've bir bu için ile da de çok daha olarak ne gibi var en mi',
  'sv-SE': 'och är att det en som på för med av den inte till om ett i',
}

/** English where nothing else is more likely. */
export function findSpeechLanguage(text: string): string {
  const countOf = (letters: RegExp) => text.match(letters)?.length ?? 0
  const least = countOf(/\p{L}/gu) * MIN_SHARE
  const written = WRITINGS.find(([letters]) => countOf(letters) > least)
  if (written) return written[1]
  const words = text.toLowerCase().match(/\p{L}+/gu) ?? []
  const scores = Object.entries(COMMON_WORDS).map(([language, common]) => {
    const known = new Set(common.split(' '))
    return { language, score: words.filter((word) => known.has(word)).length }
  })
  return scores.reduce((best, other) => (other.score > best.score ? other : best)).language
}
