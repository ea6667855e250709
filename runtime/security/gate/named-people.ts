// Whom an order names. German writes every noun with a capital, so a capital alone makes no name: one stands where somebody
// is told something ("Answer Eva", "Schreib Tom") or behind "to", and a thing there has its article ("schreib die Rechnung").
// Somebody with a title, and whoever wrote, is named anywhere ("Mr Holm wants a quote", "Eva hat mir geschrieben").
import { warns } from './warning-words.ts';

/** The first letter may be a capital. */
const either = (words: string) => words.replace(/(?<=^|\|)\p{L}/gu, (letter) => `[${letter}${letter.toUpperCase()}]`);

const tell = either(
  'write|mail|email|e-mail|message|text|tell|ask|answer|invite|remind|inform|thank|let|contact|schreibe?|maile|antworte?|sage?|frage?|lade?|erinnere|informiere|danke|kontaktiere|grüße?',
);
const give = either('send|give|forward|schicke?|sende|gib|leite');
const toward = either('to|with|from|an|mit|von|bei');
/** None of these stands before what is written or said. */
const title = either('herrn?|frau|firma|familie|mr|mrs|ms|dr|prof');
const before = `${either('please|bitte|mal|doch|auch|noch|dem|der|den')}|${title}`;
const wrote =
  '(?:has |had |just )*(?:wrote|written|e?mailed|replied|answered)|(?:hat|hatte)(?: \\p{Ll}+){0,4} (?:geschrieben|gemailt|geantwortet)';
const kin = '(?:(?:my|our|mein\\p{L}*|unser\\p{L}*) \\p{L}+ )?';
const thing = '(?:the|a|my|our|die|das|den|(?:ein|mein|unser)\\p{L}*) ';
const name = "\\p{Lu}[\\p{L}\\p{M}'’-]*(?![\\p{L}\\p{M}'’-])";
const names = `${name}(?: (?:(?:and|und) )?${name})*`;

const named = new RegExp(
  [
    `(?<=(?<!\\p{L})(?:${tell}) (?:(?:${before})\\.? )*${kin})${names}`,
    `(?<=(?<!\\p{L})(?:${toward}) ${kin})${names}(?! \\d)`,
    `(?<=(?<!\\p{L})(?:${give}) (?:(?:${before})\\.? )*)${names}(?= ${thing})`,
    `(?<=(?<!\\p{L})(?:${title})\\.? )${names}`,
    `(?<!(?<!\\p{L})${thing})${names}(?= (?:${wrote})(?!\\p{L}))`,
  ].join('|'),
  'gu',
);

/** Each word of their names, in lower case. */
export function namedPeople(words: string): string[] {
  const text = words.replace(/[^\S\n]+/g, ' ');
  const found = [...text.matchAll(named)].flatMap((match) => (isWarnedOf(text, match) ? [] : match[0]));
  return found.flatMap((one) => one.toLowerCase().split(' ')).map((word) => word.replace(/['’]s$/, ''));
}

/** "Never answer Eva", "Schreib Eva bitte nicht": what follows farther on is what they are to be told. */
function isWarnedOf(text: string, { index, 0: name }: RegExpExecArray): boolean {
  const before = /[^.!?\n]*$/.exec(text.slice(0, index))?.[0] ?? '';
  const [after = ''] = /^(?: \S+){0,2}/.exec(text.slice(index + name.length)) ?? [];
  return warns(before + after);
}
