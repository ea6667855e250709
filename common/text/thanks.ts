import { foldedWords } from './unparted-words.ts';

const thanks = foldedWords(
  'thanks thank thx ty danke dank dankeschön merci gracias grazie obrigado obrigada tack takk tak kiitos dziękuję спасибо',
);
const around = foldedWords(`
  you so very much a lot many again that was this helps helped great perfect super wonderful nice good job work well done
  vielen schön sehr herzlichen dir euch ihnen das hilft toll prima gute arbeit beaucoup mucho muchas mille infinite
  muito je wel`);

/** Thanks and nothing more, which wants no answer. A "yes" or an "OK" among them may be one. */
export function isOnlyThanks(text: string): boolean {
  const words = foldedWords(text);
  return (
    !text.includes('?') &&
    words.some((word) => thanks.includes(word)) &&
    words.every((word) => thanks.includes(word) || around.includes(word))
  );
}
