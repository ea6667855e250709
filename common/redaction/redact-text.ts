import { passesLuhn } from '../secrets/payment-numbers.ts';
import { secretPatterns } from './secret-patterns.ts';
import { appLevelWords, isSensitiveName } from './sensitive-names.ts';

export const redacted = '[redacted]';

// Plurals are left out: "tokens: 1200" is a count.
const assignedNames = appLevelWords
  .filter((word) => !(word.endsWith('s') && appLevelWords.includes(word.slice(0, -1))))
  .map((word) => word.replace(/key$/, '[_-]?key'));
const assignment = new RegExp(`((?:${assignedNames.join('|')})[ \\t]*[:=](?!//)[ \\t]*)(?:"[^"]*"|'[^']*'|\\S+)`, 'gi');
const queryValue = /([?&#;])([\w.-]{1,80})=[^&#\s]+/g;
const mailAddress = /(?<![\w.%+-])[\w.%+-]+@[a-z0-9.-]+\.[a-z]{2,}/gi;
// A user folder there may be a full name, which ends where the path goes on.
const windowsUser =
  /([a-z]:[\\/]+(?:Users|Dokumente und Einstellungen|Documents and Settings)[\\/]+)[^\\/\s"']+(?:(?: [^\\/\s"':]+){1,3}(?=[\\/"]))?/gi;
const posixUser = /(\/(?:Users|home)\/)[^/\s"']+/g;
const digitRun = /\b\d(?:[ -]?\d){12,18}\b/g;

/** For texts that are shown or sent out: no secrets, e-mail addresses, user folder names or card numbers. */
export function redactText(text: string): string {
  return secretPatterns
    .reduce((rest, { pattern, mark }) => rest.replace(pattern, mark), text)
    .replace(assignment, `$1${redacted}`)
    .replace(queryValue, (whole, lead, name) =>
      isSensitiveName(name, 'address') ? `${lead}${name}=${redacted}` : whole,
    )
    .replace(mailAddress, '[email]')
    .replace(windowsUser, '$1[user]')
    .replace(posixUser, '$1[user]')
    .replace(digitRun, (run) => (passesLuhn(run.replace(/\D/g, '')) ? '[card]' : run));
}
