/** Each is a yes by itself. */
const agreeing =
  'yes yeah yep sure ok okay do go ja jo jep klar gern gerne mach einverstanden genau oui si sí sim accord';
/** These may stand beside it and change nothing. */
const beside = 'please it that this so ahead on fine good great perfect thanks thank you bitte das es passt gut danke';

const yesWords = new Set(agreeing.split(' '));
const known = new Set([...yesWords, ...beside.split(' ')]);

/** Whether a text says yes and nothing besides. A word that is not known here may take the yes back. */
export function isPlainYes(text: string): boolean {
  const words =
    text
      .toLowerCase()
      .replaceAll('👍', ' yes ')
      .match(/[\p{L}\p{N}]+/gu) ?? [];
  return !/[?？؟]/.test(text) && words.some((word) => yesWords.has(word)) && words.every((word) => known.has(word));
}
