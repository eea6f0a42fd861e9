/**
 * Words that say nothing of what a text is about, for languages that the search doesn't know. Behind the stroke stand
 * those that may be English too: others must tell the language first.
 */
const LANGUAGES = [
  `das der und ist nicht bitte wir ich für mit auf ein eine einen einem einer eines dem des den sind wird werden wurde
   haben habe kann kannst soll sollen mach mache jetzt auch noch aber oder wenn wie warum wann wo wer welche dass bei beim
   zum zur von vom aus nach über unter uns unser unsere dein deine mein meine es sie er ihr du nur schon hier dort sein
   | die was war hat man an in am im so also gut bin mal`,
  `le les des une est pas vous nous je tu il elle dans avec sur que qui quoi pourquoi quand où peux peut faire fais sont
   être avoir cette ces mais donc aussi très notre votre nos vos ses leur aux du au et
   | la de en un a on si son comment sans par pour se te me ce plus l d n qu j c`,
  `el los las una unos es está están qué por para del al cómo cuándo dónde quién puedes puede hacer haz nuestro nuestra su
   sus muy también pero porque
   | la de en un a no me te si sin son con como se lo le mis tu y o ni ya hay ser que`,
].map((text) => {
  const [own, shared] = text.split('|').map((part) => part.trim().split(/\s+/));
  return { own: new Set(own), all: new Set([...own!, ...shared!]) };
});

/** Of a text in English, which may also hold an "EST" or an "et al.". */
const ENGLISH = new Set('the of to is are and for with that this it be not do from at by as or if use add'.split(' '));

const WORD = /[\p{L}\p{M}]+/gu;

/** The text without the function words of its language. The search knows those of English itself. */
export function withoutFunctionWords(text: string): string {
  const words = [...new Set(text.toLowerCase().match(WORD))];
  const countIn = (list: Set<string>) => words.filter((word) => list.has(word)).length;
  const least = countIn(ENGLISH) + 1;
  const language = LANGUAGES.find(({ own, all }) => countIn(own) >= least && (countIn(own) > 1 || countIn(all) > 2));
  return language ? text.replace(WORD, (word) => (language.all.has(word.toLowerCase()) ? '' : word)) : text;
}
