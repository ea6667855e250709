import { severalWeekdays } from './words.ts';

// Whether the words around a time say that it comes again: "every Monday at 9", "um 9 Uhr täglich".

const which = String.raw`other|(?:fir|la)st|second|third|fourth|(?:ers|zwei|drit|vier|letz)te[nrsm]?|\d+`;
const each = String.raw`(?:every|each|jede[nrsm]?)\s+(?:(?:${which})\s+)?`;
const unit =
  '(?:hour|(?:week|work|working )?day|week|month|year|morning|afternoon|evening|night|stunde|(?:werk)?tag|woche|monat|jahr|morgen|nachmittag|abend)[ens]{0,2}';
const spans = String.raw`${each}${unit}|alle\s+(?:zwei|drei|vier|\d+)\s+${unit}`;
const adverbs =
  'daily|weekly|monthly|yearly|täglich|wöchentlich|monatlich|jährlich|(?:mon|tues|wednes|thurs|fri|satur|sun|week)days|weekends|(?:mon|diens|donners|frei|sams|sonn|werk|wochen)tags|mittwochs';

/** "The daily" is a meeting. */
const before = new RegExp(
  String.raw`(?<!\p{L}|\b(?:the|our|my|das|zum|im)\s)(?:${each}|(?:${spans}|${adverbs})[\s,]+(?:(?:on|am)\s+)?)$`,
  'iu',
);
/** In "at 9 weekly report" the word belongs to the next one. */
const after = new RegExp(String.raw`^[\s,]+(?:on\s+)?(?:${spans}|(?:${adverbs})(?!\s+\p{L}))(?!\p{L})`, 'iu');
const days = String.raw`\d+(?:st|nd|rd|th|\.)|first|erste[nrsm]?|(?:mon|tues|wednes|thurs|fri|satur|sun)day|(?:mon|diens|donners|frei|sams|sonn)tag|mittwoch`;
/** Also where no time is named: "every 1st of the month". */
const anywhere = new RegExp(
  String.raw`(?<!\p{L}|\b(?:the|our|my|das|zum|im)\s)(?:${each}(?:${days})|${spans}|(?:${adverbs})(?!\s+(?!(?:on|at|am|um)\s)\p{L}))(?!\p{L})`,
  'iu',
);
/** "Mo-Fr 9:15" */
const severalDays = new RegExp(String.raw`(?<!\p{L})${severalWeekdays}(?=,?\s+(?:(?:um|at|ab)\s+)?\d)`, 'iu');
const charsAround = 40;

/** Whether a line asks for something that comes again. */
export function asksForRepeat(text: string): boolean {
  return anywhere.test(text) || severalDays.test(text);
}

export function isRepeated(text: string, start: number, end: number): boolean {
  const [left = ''] = text
    .slice(Math.max(0, start - charsAround), start)
    .split('\n')
    .slice(-1);
  const [right = ''] = text.slice(end, end + charsAround).split('\n');
  return before.test(left) || after.test(right);
}
