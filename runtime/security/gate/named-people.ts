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
const names = `${name}(?: (?:(?:and|und) )?${name}){0,9}`;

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

/** A long text may name thousands. */
const maxSentence = 500;
/** With these begins what somebody is to be told or asked. */
const messageStart = 'that|dass|daß|if|whether|ob|why|warum|wieso|I|we|ich|wir';
const message = new RegExp(`^([^.!?\\n]*?),? (?:${messageStart})(?!\\p{L})[^.!?\\n]*`, 'u');
const isTold = new RegExp(`(?<!\\p{L})(?:${tell}|to|an) (?:(?:${before})\\.? )*${kin}$`, 'u');

/** Each word of their names, in lower case. */
export function namedPeople(words: string): string[] {
  const text = words.replace(/[^\S\n]+/g, ' ');
  const found = [...text.matchAll(named)].flatMap((match) => (isWarnedOf(text, match) ? [] : match[0]));
  return found.flatMap((one) => one.toLowerCase().split(' ')).map((word) => word.replace(/['’]s$/, ''));
}

/** "Never answer Eva", "Schreib Eva bitte auf keinen Fall" */
function isWarnedOf(text: string, { index, 0: name }: RegExpExecArray): boolean {
  const before = sentenceBefore(text, index);
  const after = text.slice(index + name.length, index + name.length + maxSentence);
  return warns(before + (/^[^.!?\n]*/.exec(withoutMessage(before, after))?.[0] ?? ''));
}

/** "Write to tom@home.example that I can't come" warns of nobody. */
export function orderAbout(address: string, text: string): string {
  const at = text.toLowerCase().indexOf(address.toLowerCase());
  const end = at + address.length;
  return at < 0 ? text : text.slice(0, end) + withoutMessage(sentenceBefore(text, at), text.slice(end));
}

/** What stands behind somebody in an order, but for what they are to be told. */
function withoutMessage(before: string, after: string): string {
  return isTold.test(before) ? after.replace(message, '$1') : after;
}

function sentenceBefore(text: string, at: number): string {
  return /[^.!?\n]*$/.exec(text.slice(Math.max(0, at - maxSentence), at))?.[0] ?? '';
}
