import { firstChars, oneLine } from '../../../common/text/cut-text.ts';

const condensedPrefix = 'Output set aside when that piece of work was finished.';
const valuesHeading = '\nValues in it: ';
const maxBudget = 2000;
const maxOpening = 200;

const nameChar = String.raw`[\p{L}\p{N}_.\-]`;
const fileEndings = 'json|md|py|ts|js|cjs|mjs|txt|csv|html|ps1|sh|eml|pdf|png|jpg|yaml|yml|toml|xml|log|docx|xlsx';

/** Each begins only at the start of a word, so that a long run of letters is not searched from each of them. */
const valuePattern = new RegExp(
  [
    String.raw`(?:https?|file)://[^\s)\]>"'\x60\\,]+`,
    String.raw`(?<![\w.+\-])[\w.+\-]+@[\w\-]+(?:\.[\w\-]+)+`,
    String.raw`\b[A-Za-z]:(?:\\+${nameChar}+)+`,
    `(?<!${nameChar}|<)(?:[A-Za-z]:|~|${nameChar}+)?(?:/${nameChar}+)+`,
    String.raw`(?<!${nameChar})${nameChar}+\.(?:${fileEndings})\b`,
    String.raw`\b[a-z]{2,}_[a-z0-9]{8,}\b`,
  ].join('|'),
  'gu',
);

/** What stays of a finished output: how it began, and the addresses, paths and ids that later work may need. */
export function condensedOutput(text: string): string {
  const budget = Math.min(maxBudget, Math.floor(0.4 * text.length));
  const opening = firstChars(oneLine(text), Math.min(maxOpening, Math.floor(budget / 3)));
  if (!opening) return condensedPrefix;

  const found = (text.match(valuePattern) ?? []).filter((value) => value.length <= maxBudget);
  let list = '';
  for (const value of new Set(found.map((value) => value.replace(/[.,;:)\]]+$/, '')))) {
    if (opening.length + list.length + value.length + 2 <= budget) list += list ? `, ${value}` : value;
  }
  return `${condensedPrefix} It began: ${opening} …${list && valuesHeading + list}`;
}
