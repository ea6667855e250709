import { dropUndefined, setFields } from '../../../../common/columns.ts';
import { humanId, isHumanId, isPersonId, systemId } from '../../../../common/ids.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { recordChange } from '../../../../common/tasks/changes.ts';
import { addFact } from '../../../../common/tasks/facts.ts';
import { handOverEnds, type ReturnEnd } from '../../../../common/tasks/hand-over-ends.ts';
import {
  agentOwnerOf,
  assigneeOf,
  assignerOf,
  giversOf,
  holderOf,
  isClosedStatus,
  isPaused,
  waitsOnTasks,
} from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { seeToReached } from '../../../org/taken-back/what-goes-back.ts';
import { hideQuotedNote } from '../../../org/task-rooms/quotes.ts';
import type { Services } from '../../../services.ts';
import { isHumanMemberId, isLiveAgentId } from '../../../visibility/member-ids.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';
import { answersNow, colleaguesNow } from '../../../visibility/turn-now.ts';
import { afterWrite } from '../after-write.ts';
import { noteTyped } from '../own-texts.ts';
import { routedWhy } from '../router/routed-why.ts';
import { refuseOn, refusePrivateWork } from '../texts.ts';
import { checkGiveRights, requireLiveAgent } from './give-rights.ts';
import { releaseFormerOwner, tellGivenOn, tellNewOwner, tellReturned } from './owner-change.ts';
import { endRound, passesWith } from './passed-round.ts';
import { repeatedWords } from './repeated-words.ts';
import { parseWorkTarget, storeTaskRoute, type TaskRoute, type WorkTarget } from './work-target.ts';

interface GiveOptions {
  /** The giver's words, added to the notes. Of work that goes back, the reason: it is told, and stays in the task's thread. */
  note?: string;
  fact?: string;
  /** The revision of which the person read every word as they gave it. */
  seenRev?: number;
  /** Who had it before by rights. Such a change of hands lets paused work rest. */
  left?: TaskLedger['left'];
  route?: TaskRoute;
  /** It goes back to somebody through whose hands it went. */
  back?: ReturnEnd;
}

export type GiveRequest = Omit<GiveOptions, 'route' | 'left' | 'back'> & Pick<TaskRoute, 'effort'>;

const maxGivers = 5;

export function giveByWords(services: Services, task: Task, to: string, by: string, request: GiveRequest): TaskView {
  const { effort, ...options } = request;
  const target = parseWorkTarget(to, by);
  if (task.private && target.kind !== 'human' && !isHumanId(by)) refusePrivateWork(task);
  return giveTask(services, task.id, target, by, { ...options, route: effort ? { effort } : undefined });
}

/** The new owner's wake is stored with the change of hands. */
export function giveTask(
  services: Services,
  id: string,
  target: WorkTarget,
  by: string,
  options: GiveOptions = {},
): TaskView {
  return services.db.tx(() => {
    // Before the change of hands, whose record would keep the words for its undoing.
    hideQuotedNote(services, services.tasks.require(id), [target.id ?? humanId]);
    return handOver(services, id, target, by, options);
  });
}

function handOver(services: Services, id: string, target: WorkTarget, by: string, options: GiveOptions): TaskView {
  const before = services.tasks.require(id);
  const { back, note } = options;
  checkGivable(services, before, target, by, back);
  const passes = passesWith(services, before, target, by);
  if (passes === 'round') return endRound(services, before);
  const reasons = target.routed && routedWhy(services, target.id ?? humanId, target.routed);

  const after = services.tasks.mutate(id, (task, now) => {
    changeHands(services, task, target, by, now, options);
    if (by !== systemId) setFields(task.ledger, { passes });
    addGiversWords(task, memberDisplayName(services, by), options);
    noteTyped(task, before);
    if (target.routed) {
      const routed = { to: holderOf(task), at: now, why: reasons ?? '', unsure: target.routed.unsure };
      task.ledger.routed = target.routed.failed ? undefined : dropUndefined(routed);
    }
    recordChange(task, before, by, 'give', now);
  });

  if (!target.routed) logRoutedGivenOn(services, before, after, by);
  afterWrite(
    services,
    after,
    () => seeToReached(services, 'work', { before }),
    () => releaseFormerOwner(services, before, after, by),
    () => storeTaskRoute(services, after, options.route, by),
    () =>
      target.kind !== 'team' &&
      holderOf(after) !== agentOwnerOf(before) &&
      handoffLine(services, after, by, back ? whyBack(services, before, back, note) : reasons),
  );
  const view = services.tasks.emit(after);
  if (back) afterWrite(services, after, () => tellReturned(services, before, after, back, note));
  else
    afterWrite(
      services,
      after,
      () => tellNewOwner(services, after, by),
      () => tellGivenOn(services, before, after, by, note),
    );
  return view;
}

function checkGivable(services: Services, task: Task, target: WorkTarget, by: string, back?: ReturnEnd): void {
  if (isClosedStatus(task.status)) refuseOn(task.id, 'conflict', 'This task is already finished.');
  if (target.kind === 'agent') requireLiveAgent(services, target.id);
  const leavesPerson = target.kind === 'team' || (target.kind === 'agent' && task.assigneeKind === 'human');
  if (leavesPerson && task.widget?.type === 'timer') refuseOn(task.id, 'bad_request', 'A timer stays with the person.');
  if (!back) checkGiveRights(services, by, target, task);
}

function changeHands(
  services: Pick<Services, 'pcs'>,
  task: Task,
  target: WorkTarget,
  by: string,
  now: number,
  { left, back, note, seenRev }: GiveOptions,
): void {
  const from = task.assigneeKind;
  const givers = back ? giversBefore(task, target) : giverChain(task, by);
  if (givers.length > 0) task.ledger.givers = givers;
  else delete task.ledger.givers;
  const words = repeatedWords(services, task, by, seenRev);
  const reasonsBy = back && note && isPersonId(by) ? [by] : [];
  const behind = [...new Set([...words.behind, ...reasonsBy, ...colleaguesNow()])];
  if (behind.length > 0) task.ledger.behind = behind;
  else delete task.ledger.behind;
  const answers = [...new Set([...words.answers, ...answersNow()])];
  if (answers.length > 0) task.ledger.answers = answers;
  else delete task.ledger.answers;
  setFields(task, { assigneeKind: target.kind, assigneeId: target.id, assignedBy: back ? givers.at(-1) : by });
  // Whoever hands it back may have put it off, or waited for somebody.
  const isFree = back ? !waitsOnTasks(task) : isPaused(task);
  if (isFree && !left) setFields(task, { status: 'open', waitingOn: undefined });
  if (from === 'human' && target.kind !== 'human') setFields(task, { widget: undefined, private: undefined });
  if (from === 'agent' && target.kind === 'human') task.widget ??= { type: 'confirm', instructions: task.title };
  const giver = task.assignedBy ?? '';
  const isPartners = isPartnerHere(services, giver) || (back && task.ledger.partner === giver);
  setFields(task.ledger, { left: wentTo(task, left), partner: isPartners ? giver : undefined });
  delete task.ledger.team;
  if (target.team?.trim()) task.ledger.team = target.team.trim();
  task.ledger.movedAt = now;
}

/** Of those who had it before, the last one left it to whoever has it now. */
export function wentTo(task: Task, left: TaskLedger['left'] = []): TaskLedger['left'] {
  const last = left.at(-1);
  return last && [...left.slice(0, -1), { ...last, to: assigneeOf(task) }];
}

/** Through whose hands it had come when it was last with whoever gets it back. */
function giversBefore({ ledger: { givers = [] } }: Task, target: WorkTarget): string[] {
  const place = givers.lastIndexOf(target.id ?? humanId);
  return place < 0 ? givers : givers.slice(0, place);
}

/** Oldest first, each at its last place. */
function giverChain(task: Task, by: string): string[] {
  const first = assignerOf(task) === assigneeOf(task) ? [] : [assignerOf(task)];
  const all = [...(task.ledger.givers?.length ? task.ledger.givers : first), by];
  return all.filter((id, index) => id && id !== systemId && all.lastIndexOf(id) === index).slice(-maxGivers);
}

function addGiversWords(task: Task, giverName: string, { note, fact, back }: GiveOptions): void {
  if (note?.trim() && !back)
    task.notes = [task.notes.trimEnd(), `From ${giverName}: ${note}`].filter(Boolean).join('\n\n');
  if (fact) addFact(task.ledger, fact);
}

/** The router's picks that somebody corrects are the measure of its quality. */
function logRoutedGivenOn({ log }: Services, before: Task, after: Task, by: string): void {
  const { routed } = before.ledger;
  const to = holderOf(after);
  if (!routed || assigneeOf(before) !== routed.to || to === routed.to || after.assigneeKind === 'team') return;
  log.info('routed task given on', { taskId: before.id, routedTo: routed.to, unsure: routed.unsure === true, by, to });
}

function whyBack(services: Services, task: Task, end: ReturnEnd, reason?: string): string {
  const ended = handOverEnds[end].title(task.title, memberDisplayName(services, assigneeOf(task)));
  return presentTexts([ended, reason]).join(' – ');
}

function handoffLine(services: Services, task: Task, by: string, reasons: string | undefined): void {
  const to = holderOf(task);
  const [from, receiver] = [by, to].map((id) => memberDisplayName(services, id));
  // The page reads "the person" there as the owner.
  const text = `${from} → ${receiver}${reasons ? ` · ${reasons}` : ''}`;
  services.tasks.line(task, { type: 'handoff', text, details: { from: by, to } }, by);
}

/**
 * Work whose holder does not go on with it is with its giver again, who is told why. Nothing when there is nobody to whom it
 * could go back, or when an agent had asked: that one hears the end as its answer.
 */
export function returnTask(
  services: Services,
  task: Task,
  end: ReturnEnd,
  by: string,
  reason?: string,
): TaskView | undefined {
  const giver = giverOf(services, task, by);
  return giver ? giveTask(services, task.id, parseWorkTarget(giver, by), by, { back: end, note: reason }) : undefined;
}

/** The last one who gave it and is still there. */
function giverOf(services: Services, task: Task, by: string): string | undefined {
  const { createdBy, widget } = task;
  const hands = [...giversOf(task), createdBy];
  const isHere = (id: string) => isHumanMemberId(services, id) || isLiveAgentId(services, id);
  const giver = hands.find((id) => ![assigneeOf(task), by, systemId].includes(id) && isHere(id));
  if (!giver || isHumanId(giver)) return giver;
  // The owner's word ends it, and a timer belongs to a person.
  return giver === createdBy || by === humanId || widget?.type === 'timer' ? undefined : giver;
}
