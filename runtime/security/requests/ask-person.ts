import { OstrelError } from '../../../common/errors.ts';
import { extentOf } from '../../../common/records/security-request.ts';
import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { gateNames } from '../gate/gate-names.ts';
import type { GateRequest, GateResult } from '../gate/gate-request.ts';
import {
  allowedNote,
  declinedBeforeText,
  declinedText,
  earlierYesNote,
  endedText,
  notAnsweredText,
  overtakenText,
  questionChangedText,
  spentText,
  stoppedText,
  takenText,
} from '../gate/gate-texts.ts';
import type { NewRequestNeeds } from './new-request.ts';
import { type AskedNeed, askedNeeds, fingerprintOf, newRequest, whereFrom } from './new-request.ts';
import type { PendingRequests, SecurityRequest } from './pending-requests.ts';
import { askedAbout, closeRequestTodo, lostItsTodo, makeRequestTodo } from './request-todo.ts';
import type { SettledForTurn } from './settled-for-turn.ts';
import { forgetWakes } from './tell-outcome.ts';

export type AskPersonNeeds = NewRequestNeeds &
  Pick<Services, 'clock' | 'log' | 'host' | 'settings' | 'pcs' | 'security' | 'sideTabs' | 'wakes' | 'turns'>;

interface Waiting {
  pending: PendingRequests;
  turns: SettledForTurn;
  bySecure: boolean;
  waitMs: number;
}

type Answer =
  /** `isOthers`: that to another step in the same place, whose question showed nothing of this one. */
  | (Omit<Extract<GateResult, { ok: true }>, 'yes'> & { isOthers?: boolean; isFresh?: true })
  | Extract<GateResult, { ok: false }>;

/** Asks once for all that a step needs, unless earlier answers cover it. */
export async function askPerson(
  services: AskPersonNeeds,
  needs: readonly [GateRequest, ...GateRequest[]],
  { pending, turns, bySecure, waitMs }: Waiting,
): Promise<Answer> {
  const [{ agentId, runId = '' }] = needs;
  const forPeople = colleagueView(services, runId)?.names;
  const person = askedAbout(services, forPeople ? { forPeople } : whereFrom(services, needs[0]));
  const names = gateNames(services, person);
  const said = [...new Set(needs.map(({ capability }) => capability))];
  const asked = askedNeeds(services, needs, (series) => turns.of(runId, series) === 'once');
  const answered = ({ series }: AskedNeed) => series.settledBy.flatMap((key) => turns.of(runId, key) ?? [])[0];
  const files = needs.flatMap(({ hands = [] }) => hands.map((file) => `handed over ${file}`));
  if (files.some((file) => turns.of(runId, file) === 'decline') || asked.some((one) => answered(one) === 'decline'))
    return { ok: false, text: declinedBeforeText(names) };
  if (pending.mayRunAgain(runId, fingerprintOf(asked))) return { ok: true, said };
  const open = asked.filter((one) => answered(one) !== 'once');
  if (open.length === 0) return { ok: true, said, isOthers: true };
  const late = open.map((one) => one.late.find(({ fingerprint }) => pending.holdsGrant(agentId, fingerprint)));
  const unanswered = open.filter((_, at) => !late[at]);
  const takeLate = () => {
    const taken = late.flatMap((answer) => answer ?? []);
    // A question about a series bears its fingerprint, not that of the step.
    const fingerprint = taken.map((answer) => answer.fingerprint).join(' ');
    forgetWakes(services, [{ agentId, chatId: whereFrom(services, needs[0]).chatId, fingerprint }]);
    const clicked = pending.take(
      agentId,
      taken.map(({ fingerprint }) => fingerprint),
    );
    turns.note(
      runId,
      taken.flatMap(({ settles }) => settles),
      'once',
    );
    return clicked;
  };
  const noteAnswer = (answer: 'once' | 'decline') =>
    turns.note(
      runId,
      unanswered.flatMap(({ series }) => series.settles),
      answer,
    );

  const [first, ...others] = unanswered;
  if (!first) return { ok: true, said, note: earlierYesNote(names, takeLate()) };
  const series = unanswered.map((one) => one.series);
  const same = pending.get(turns.questionFor(runId, series) ?? '');
  const request = same ?? openRequest(services, pending, [first, ...others], bySecure);
  const closed = same ? () => {} : turns.ask(request.id, runId, series);
  const waiting = pending.wait(request.id, waitMs, first.need);
  showWait(services, pending, runId);
  const outcome = await waiting.finally(closed);
  showWait(services, pending, runId);
  const answerer = gateNames(services, request.answeredBy ?? person);
  const allowed = (how: Parameters<typeof allowedNote>[2]): Answer => ({
    ok: true,
    said,
    note: allowedNote(how === 'opened' ? gateNames(services) : answerer, request, how),
    isOthers: same !== undefined,
    isFresh: true,
  });
  switch (outcome) {
    case 'decline':
    case 'spends':
      if (request.whyEnded) return { ok: false, text: endedText(request, request.whyEnded) };
      noteAnswer('decline');
      turns.note(runId, files, 'decline');
      return { ok: false, text: declinedText(answerer, request) };
    case 'waiting':
      if (isStoppedByPerson(first.need) && !pending.isWaitedFor(request.id)) {
        takeBackRequest(services, pending, request);
        return { ok: false, text: stoppedText(names, request) };
      }
      return { ok: false, text: notAnsweredText(names, request, bySecure) };
    case 'taken':
    case 'changed':
      if (!pending.isWaitedFor(request.id)) takeBackRequest(services, pending, request);
      return { ok: false, text: outcome === 'taken' ? takenText(request) : overtakenText(request) };
    case 'spent':
      return { ok: false, text: spentText(answerer, request) };
    case 'opened':
      takeLate();
      return allowed(outcome);
    default: {
      const { isForShown } = extentOf(outcome);
      if (isForShown && request.isChanged) return { ok: false, text: questionChangedText(answerer, request.summary) };
      takeLate();
      if (isForShown) {
        noteAnswer('once');
        if (request.series) pending.noteRun(runId, request, outcome);
        settleCovered(services, pending, turns.settled(runId));
      }
      return allowed(outcome);
    }
  }
}

/** Its agent is not told: the work for which it asked is over. */
export function takeBackRequest(
  services: Pick<Services, 'log' | 'tasks'>,
  pending: PendingRequests,
  request: SecurityRequest,
): void {
  pending.settle(request.id, 'waiting');
  closeRequestTodo(services, request, 'decline', 'The turn was stopped');
}

/** One answer is enough for what was asked twice. */
function settleCovered(
  services: Pick<Services, 'log' | 'tasks'>,
  pending: PendingRequests,
  ids: readonly string[],
): void {
  for (const id of ids) {
    const request = pending.settle(id, 'once')?.request;
    if (request) closeRequestTodo(services, request, 'once', 'Allowed with another question');
  }
}

/** With the turn, the person has stopped what it asked for. Any other end of a turn leaves the request. */
function isStoppedByPerson({ signal }: GateRequest): boolean {
  return signal?.reason instanceof OstrelError && signal.reason.details?.stopKind === 'human';
}

function showWait({ turns }: Pick<Services, 'turns'>, pending: PendingRequests, runId: string | undefined): void {
  if (runId) turns.showWait(runId, pending.heldBy(runId)?.todoId);
}

/** The request that this step waits on: that of an equal step, or a new one with its to-do. */
function openRequest(
  services: AskPersonNeeds,
  pending: PendingRequests,
  asked: [AskedNeed, ...AskedNeed[]],
  bySecure: boolean,
): SecurityRequest {
  const request = newRequest(services, asked, bySecure);
  const earlier = pending.find(request.agentId, request.fingerprint);
  if (earlier && !earlier.isChanged && !lostItsTodo(services, earlier)) return earlier;
  if (earlier) {
    pending.settle(earlier.id, 'waiting');
    if (earlier.isChanged) closeRequestTodo(services, earlier, 'decline', 'Asked anew');
  }

  services.db.tx(() => {
    for (const pushedOut of pending.add(request)) closeRequestTodo(services, pushedOut, 'decline', 'No longer waiting');
    const todoId = makeRequestTodo(services, request);
    if (todoId) pending.setTodo(request.id, todoId);
  });
  services.log.info('security request', { id: request.id, agentId: request.agentId, capability: request.capability });
  return request;
}
