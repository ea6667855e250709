// What an agent reads about a step that the gate held.

import { isExternalId } from '../../../common/chats/external-ids.ts';
import {
  choiceLabel,
  extentOf,
  type RequestChoice,
  requestLabel,
  seriesText,
  type YesChoice,
} from '../../../common/records/security-request.ts';
import { permissionLabels } from '../../../common/security/security-settings.ts';
import { capitalized } from '../../../common/text/cut-text.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { SecurityRequest } from '../requests/pending-requests.ts';
import type { Verdict } from '../security-verdict.ts';

export interface Names {
  person: string;
  pc: string;
}

/** So begins all that an agent reads of a step that did not run. */
export const blockedLead = 'BLOCKED – not executed.';
const maxListed = 5;
const goOn = 'Then I go on with what is still open, without working around it.';

export function closedText(names: Names, verdict: Verdict, bySecure: boolean): string {
  const reason = secureReason(
    names,
    permissionLabels[verdict.capability],
    'Trust AI mode does not close it',
    'with where to change it: Settings › Security (Trust AI, or this one switch). Those names stay in English, exactly as the app shows them, also when I write in another language',
  );
  return [blockedLead, whatIsClosed(names, verdict), ...(bySecure ? [reason] : []), notDone()].join(' ');
}

export function declinedText(names: Names, request: SecurityRequest): string {
  const { person } = names;
  const rest = request.series
    ? ` The same goes for ${seriesText(request) || 'others of this kind'}: I do not try it.`
    : '';
  return `${blockedLead} ${capitalized(person)} declined ${wishOf(request) ?? `"${request.summary}"`}.${wroteText(names, request)}${rest} ${notDone()} ${goOn}`;
}

/**
 * An agent may wait for two steps of one kind, as for two appointments to cancel. The words are for the person: in a turn for
 * others they may name what these are not to know of.
 */
function wishOf({ capability, wish, forPeople }: SecurityRequest): string | undefined {
  return wish && !forPeople && capability !== 'commands' ? `my request to ${wish}` : undefined;
}

/** What they wrote with their answer. */
function wroteText({ person }: Names, { said }: SecurityRequest): string {
  return said ? ` ${capitalized(person)} wrote: "${said}"` : '';
}

/** Nobody has said no. */
export function endedText({ summary }: SecurityRequest, why: string): string {
  return `${blockedLead} "${summary}" is no longer asked: ${why}. ${notDone()}`;
}

/** For a step that the person has not seen: they declined one like it. */
export function declinedBeforeText(names: Names): string {
  return `${blockedLead} ${capitalized(names.person)} has declined a step of this kind in this place, so they are not asked again in this turn. ${notDone()} ${goOn}`;
}

export function stoppedText(names: Names, request: SecurityRequest): string {
  return `${blockedLead} ${capitalized(names.person)} stopped my turn while "${request.summary}" waited for an answer, and the request went with it. ${notDone()}`;
}

export function takenText({ summary }: SecurityRequest): string {
  return `${blockedLead} While "${summary}" waited for an answer, my work went on in another turn, and the request went with it. If the step is still wanted and not done yet, I take it there.`;
}

export function overtakenText({ summary }: SecurityRequest): string {
  return `${blockedLead} While "${summary}" waited for an answer, what I work on changed, and the request went with it. I read the change first; if the step is still wanted, I take it anew.`;
}

export function notAnsweredText(names: Names, request: SecurityRequest, bySecure: boolean): string {
  const { person, pc } = names;
  const { summary, place } = request;
  const label = requestLabel(request);
  const reason = secureReason(names, label, 'in Trust AI mode the team does this kind of step alone');
  const closed = place?.kind === 'login' ? 'It belongs to another site' : `${label} is closed on ${pc}`;
  const why = request.step?.eachTime ? 'This is asked about each time' : closed;
  const then = isExternalId(request.agentId)
    ? 'nothing wakes me when they answer, as I am a guest here, so I try the same step again later, and it goes through once they have allowed it'
    : "when they answer, I'm woken and the same step goes through";
  const asks = request.forPeople
    ? `I say that ${person} has yet to allow it`
    : `I ask ${person} to open that request under Tasks and tap "Allow once"`;
  const waits = `${why}, so the app asked ${person} for "${summary}". ${capitalized(person)} has not answered yet: the request stays in ${person}'s to-dos; ${then}. Until then this step did not run and I never report it as done – if I answer before that, ${asks} – and I work on what is open.`;
  return [blockedLead, ...(bySecure ? [reason] : []), waits].join(' ');
}

export function spentText({ person }: Names, { summary }: SecurityRequest): string {
  return `${capitalized(person)} allowed "${summary}" once, and that one time went to the same step running alongside this one; this call did not run.`;
}

export function questionChangedText({ person }: Names, summary: string): string {
  return `${blockedLead} While ${person} read the question about "${summary}", what it showed changed, so their answer does not cover it. I look at what is there now; if the step is still wanted, I try it again, and ${person} is asked about it as it is.`;
}

export function allowedNote(names: Names, request: SecurityRequest, how: RequestChoice | 'opened'): string {
  const { person } = names;
  const cause =
    how === 'opened'
      ? `after ${person}'s security settings allowed it`
      : `after ${person} clicked "${choiceLabel(request, how)}"`;
  return `This step waited for ${person}'s permission and ran ${cause}.${wroteText(names, request)}`;
}

export function earlierYesNote({ person }: Names, clicked: readonly string[]): string | undefined {
  if (clicked.length === 0) return undefined;
  const answers = listText(clicked.map((label) => `"${label}"`));
  return `This step was held for ${person}'s permission earlier; ${person} clicked ${answers}, so it ran now.`;
}

export function answerWakeNote(names: Names, request: SecurityRequest, choice: YesChoice | 'decline'): string {
  if (choice === 'decline') return declinedText(names, request);
  const { isForShown, often } = extentOf(choice);
  return `${capitalized(names.person)} answered ${wishOf(request) ?? `my request "${request.summary}"`}: ${choiceLabel(request, choice)}. The same step goes through now${isForShown ? ` – ${often}` : ''}.${wroteText(names, request)}`;
}

export function settingsWakeNote({ person }: Names, requests: SecurityRequest[], byTrust: boolean): string {
  const listed = requests.slice(0, maxListed).map(({ summary }) => `"${summary}"`);
  const more = requests.length > maxListed ? ` and ${requests.length - maxListed} more` : '';
  const [it, itIs] = requests.length === 1 ? ['it', 'it is'] : ['them', 'they are'];
  return `${capitalized(person)} changed the security settings: ${byTrust ? 'Trust AI mode' : 'the new setting'} now allows ${listed.join(', ')}${more} – held until now for ${person}'s answer – so nothing asks any more. If I already did ${it} since, or ${itIs} no longer needed, I do not run ${it} again; otherwise I do ${it} now.`;
}

/** Also what the vault says when it keeps payment data from an agent. */
export function moneyClosedText({ person, pc }: Names): string {
  return `Spending money is closed on ${pc} (Secure mode): the app refuses stored card data (and any secret filed under Payment) and every button that surely pays or orders, whatever a chat says, and a payment it cannot see – in another app, on a phone, behind a button it does not recognise – is just as much not mine to make. Where money is needed, I tell ${person} what it is for and how much, and that they can press the button themselves: the page stays as it is.`;
}

function whatIsClosed(names: Names, { why, capability }: Verdict): string {
  const { person, pc } = names;
  switch (why) {
    case 'money':
      return moneyClosedText(names);
    case 'security':
      return `Tamsel's security setup – the security settings and the texts in security/ – is ${person}'s and stays closed to me in Secure mode on ${pc}; ${person} changes it in Settings › Security.`;
    case 'feedback':
      return `Sending feedback to Tamsel's maker is switched off on ${pc}; nothing goes to the maker from here, by no other way either. What does not work I tell ${person}.`;
    case 'colleague':
      return `This turn follows what somebody else said, and "${permissionLabels[capability]}" is ${person}'s alone to order. I tell them so; ${person} can ask me for it.`;
    case 'own-window':
      return `Tamsel's own window on ${pc} is not mine to operate in Secure mode; what I need there I do with my own tools or tell ${person}.`;
    case 'there':
      return `"${permissionLabels[capability]}" is closed to me as a guest here: it is held back where I work, or it is this company's own.`;
    default:
      return `${permissionLabels[capability]} is closed on ${pc}.`;
  }
}

/** Whoever reads the answer may not be the one who is asked. */
function notDone(): string {
  return `Nothing of this step happened. I must not report it, or the work that needed it, as done: my answer says plainly that it was blocked and what is still missing because of it.`;
}

function secureReason({ person }: Names, label: string, inTrustMode: string, where?: string): string {
  const words = where ? `"Secure mode"), ${where}` : '"Secure mode", also when I write in another language)';
  return `Why: Secure mode holds "${label}" until ${person} allows it, not a limit of mine; ${inTrustMode}. Unless this chat already says so, my answer says once, in plain words, that Secure mode is why (the words ${words}.`;
}
