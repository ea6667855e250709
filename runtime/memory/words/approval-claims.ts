import { once } from '../../../common/once.ts';

// A note that says the person approved something would let an agent act as if they had. English and German.

const letter = String.raw`[\p{L}\p{N}_]`;
const start = `(?<!${letter})`;
const end = `(?!${letter})`;

/** A blank in a source stands for any white space. */
const pattern = (source: string, flags = '') => new RegExp(source.replaceAll(' ', String.raw`\s+`), `iu${flags}`);
const patterns = (sources: () => string[]) => once(() => sources().map((source) => pattern(source)));
const word = (choices: string) => `${start}(?:${choices})${end}`;
const beginning = (choices: string) => `${start}(?:${choices})`;
const near = (chars: number) => `[^.;!?\\n]{0,${chars}}`;
const nearInClause = (chars: number) => `[^.;!?,\\n]{0,${chars}}`;

// The German nouns also end compounds, such as "Druckfreigabe"; "ok" must not end "book".
const approval = `(?:${beginning('ok|okay|approval|go-ahead|permission|green light|sign-off|consent|grünes licht')}|freigabe|zustimmung)${end}`;
const release = 'post|publish|send|release';
const goOut = 'go out|go live|be (?:posted|published|sent|released)';
const waiting = '(?:wait|waits|waiting) (?:for|on)';

const conditions = patterns(() => [
  String.raw`(?:^|[,:(\[–—]|\s-\s)\s*(?:(?:but|and|aber|und|doch) )?${word(
    'if|unless|until|before|once|without|wait|wenn|falls|sofern|sobald|bevor|solange|erst|ohne' +
      '|only (?:after|once|if|when)|not (?:before|until|unless)|nur (?:wenn|falls|nach)',
  )}`,
  word(`needs?|requires?|${waiting}|braucht|wartet auf`) + nearInClause(30) + approval,
  approval + nearInClause(25) + word('pending|missing|needed|required|outstanding|fehlt|ausstehend'),
]);

const clauseBreak = once(() => pattern(String.raw`,(?!\s*${word('then|dann')})|\s[–—-]\s|${word('but|aber')}`));

const claims = patterns(() => [
  word('approved'),
  word('gave|given|gives|giving|passed on|passes on|got|gets|received') + near(40) + approval,
  word('after|with') + near(30) + approval,
  word(`(?:may|is allowed to|are allowed to) (?:now )?(?:${goOut}|${release})`),
  word(`can (?:${goOut}|now (?:${goOut}|${release}))`),
  word(`(?:you|we) can (?:${release})`),
  word('go ahead|go-ahead|green light|cleared to|signed off|raus damit'),
  `${word(`(?:${release}) it`)}(?! ${word('as(?! soon)|via|by|with|using|through')})`,
  beginning('freigegeben|genehmigt|erlaubt|abgesegnet'),
  beginning(
    '(?:darf|dürfen|kann|können) (?:(?:jetzt|nun|so) )?(?:raus|online|live|gepostet|veröffentlicht|verschickt|abgeschickt)',
  ),
  word('(?:schick|sende) (?:es|das|ihn|sie) (?:raus|ab)'),
  approval + nearInClause(25) + word('gegeben|erteilt|bekommen|erhalten|weitergegeben'),
  word('gab|gibt') + nearInClause(30) + approval,
]);

/** "Freigegeben" also means "shared". */
const place = `${start}${letter}*(?:ordner|laufwerk|verzeichnis|postfach|kalender|bildschirm)${letter}*`;
const shared = `${beginning('freigegeben')}${letter}*`;
const sharedPlace = once(() => pattern(`${place}[^,]{0,40}?${shared}|${shared} ${place}`, 'g'));

const limiting = once(() =>
  pattern(
    `n['’]t${end}|${beginning('kein')}|${word(
      'not|nobody|no|never|until|unless|before|only|if|needs?|needed|requires?|required|waiting|pending|later|yet' +
        `|without|once|${waiting}|as soon as|nicht|erst|noch|bevor|wenn|braucht|falls|sofern|sobald|solange`,
    )}`,
  ),
);

export function claimsApproval(text: string): boolean {
  return text
    .split(/(?<=[.;!?\n])/)
    .map((statement) => statement.trim())
    .filter((statement) => !statement.endsWith('?') && !conditions().some((condition) => condition.test(statement)))
    .flatMap((statement) => statement.split(clauseBreak()))
    .some(clauseClaims);
}

/** A text may claim an approval only when its source does. */
export function approvalBacked(text: string, source: string): boolean {
  return !claimsApproval(text) || claimsApproval(source);
}

function clauseClaims(clause: string): boolean {
  const rest = clause.replace(sharedPlace(), ' ');
  return !limiting().test(clause) && claims().some((claim) => claim.test(rest));
}
