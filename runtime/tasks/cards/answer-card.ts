import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { isRequest } from '../../../common/records/is-request.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { buildCards } from '../../../common/tasks/cards/build-cards.ts';
import { type CardOption, maxCardTasks, type WaitingCard } from '../../../common/tasks/cards/waiting-card.ts';
import { recordChange } from '../../../common/tasks/changes.ts';
import { agentOwnerOf, assigneeOf, openStatuses } from '../../../common/tasks/task-state.ts';
import { capitalized, cutText } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import { tryAccountOfTurn } from '../../sync/far/agent-models.ts';
import { wordsOfTasks } from '../../turns/input/words-of.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { type AnswerInput, answerAsk, refuseOthersAsk } from '../asks/answer-ask.ts';
import { snoozeTodo } from '../asks/snooze-todo.ts';
import { awaitedIds, openAmong } from '../work/structure/dependencies.ts';
import { titleAndId } from '../work/texts.ts';
import { wakeOrNotify } from '../work/wake-or-notify.ts';

export interface CardAnswer extends Pick<AnswerInput, 'onWay'> {
  ids: readonly string[];
  reply?: string;
  choice?: string;
  decline?: boolean;
  since?: number;
  /** The person pasted some of the reply. */
  pasted?: boolean;
}

/** One answer for every task on a card: the waiting ones go on, the ask is answered, their agents are woken. */
export function answerCard(
  services: Services,
  { ids, reply: typed, choice, decline = false, since, pasted, onWay }: CardAnswer,
  by: string,
): TaskView[] {
  const card = findCard(services, ids, since);
  if (card.kind === 'open') throwBadRequest('Open the request to answer it.');
  const chosen = choice === undefined ? undefined : optionOf(card, choice);
  if (decline && card.kind !== 'accept') throwBadRequest('This card cannot be declined here.');

  const reply = typed?.trim() || undefined;
  const verdict = decline ? 'Declined' : 'Accepted';
  const plain = { accept: verdict, retry: 'Try again', ready: 'Yes, ready', choice: 'Yes, ready' };
  const text = reply ?? chosen?.label ?? plain[card.kind];
  const ask = card.askId ? services.tasks.get(card.askId) : undefined;
  if (ask) refuseOthersAsk(services, { task: ask, conversationId: ask.conversationId, by });
  const answered = { by, question: card.question, text, ask, pasted };

  // A request's end lets them go, which another PC may have to bring about.
  const waiting = ask && isRequest(ask) ? [] : viewsOf(services, card.waiting);
  const released = waiting.map((task) => releaseWaiting(services, task, answered));
  for (const { assigneeId, waitingOn } of waiting)
    if (assigneeId && waitingOn?.gaveUp) void tryAccountOfTurn(services, assigneeId, waitingOn.gaveUp);
  try {
    const answer = ask && widgetAnswer(ask, { reply, choice, decline }, text);
    if (ask) answerAsk(services, { taskId: ask.id, answer, by, pasted, onWay });
  } finally {
    // The releases stand whatever becomes of the ask, and released work that nobody is woken for would lie forgotten.
    wakeReleased(services, released, answered);
  }
  return viewsOf(services, card.taskIds);
}

function optionOf(card: WaitingCard, choice: string): CardOption {
  const options = card.kind === 'choice' ? card.options : [];
  return options.find(({ value }) => value === choice) ?? throwBadRequest('Choose an answer on this card.');
}

/** What the ask's own widget would have sent. */
function widgetAnswer(
  { widget }: Task,
  { reply, choice, decline }: Pick<CardAnswer, 'reply' | 'choice' | 'decline'>,
  text: string,
): JsonObject {
  // Words alone may say anything.
  const isPressed = decline || reply === undefined;
  switch (widget?.type) {
    case 'approve':
      return dropUndefined({ approved: isPressed ? !decline : undefined, note: reply });
    case 'review':
      return isPressed ? dropUndefined({ verdict: decline ? 'Decline' : 'Accept', note: reply }) : { value: reply };
    case 'choice':
      return dropUndefined({ choice, other: choice === undefined ? text : reply });
    default:
      return isPressed ? { done: true } : { value: reply };
  }
}

interface AnsweredCard {
  by: string;
  question: string;
  text: string;
  ask?: Task;
  pasted?: boolean;
}

/** Ends a task's wait on the answer and writes the answer into its room. It may still wait on other tasks. */
function releaseWaiting(services: Services, before: Task, { by, question, text, ask, pasted }: AnsweredCard): Task {
  const ids = openAmong(services, awaitedIds(before)).flatMap(({ id }) => (id === ask?.id ? [] : id));
  const released = services.tasks.mutate(before.id, (task, now) => {
    task.status = ids.length > 0 ? 'waiting' : 'open';
    task.waitingOn = ids.length > 0 ? { on: 'task', ids, why: 'Waiting on other tasks', since: now } : undefined;
    task.ledger.movedAt = now;
    recordChange(task, before, by, 'update', now);
  });

  const { id: taskId, status } = released;
  guarded(
    services.log,
    'the card answer line was not written',
    () => {
      const conversationId = ensureTaskRoom(services, taskId, by).id;
      services.chats.send({
        conversationId,
        authorId: by,
        body: text,
        taskId,
        marks: pasted && { pasted: [{ start: 0, end: text.length }] },
        meta: { withTask: true },
        deliver: false,
      });
    },
    { taskId },
  );
  const outcome = ids.length > 0 ? 'other tasks still pending' : 'no longer waiting';
  services.tasks.line(released, { text: `Answered: ${cutText(question, 80)} – ${outcome}`, details: { status } }, by);
  services.tasks.emit(released);
  return released;
}

/** Wakes each agent once. The asker, when only the ask's own quest waited, is reached by the ask's answer. */
function wakeReleased(services: Services, released: Task[], { by, question, text, ask }: AnsweredCard): void {
  for (const agentId of new Set(released.flatMap((task) => agentOwnerOf(task) ?? []))) {
    const own = released.filter((task) => agentOwnerOf(task) === agentId);
    const [first] = own;
    if (!first || (agentId === ask?.createdBy && own.every(({ id }) => id === ask.parentId))) continue;
    const named = own.map((task) => titleAndId(task, 80)).join(', ');
    const note = [
      `${capitalized(memberDisplayName(services, by))} answered "${cutText(question, 160)}": ${text}.`,
      own.length === 1 ? `My task ${named}.` : `My ${own.length} tasks: ${named}.`,
      'No longer waiting on this answer.',
    ].join(' ');
    const about = { taskId: first.id, key: `card:${(ask ?? first).id}`, wokenBy: wordsOfTasks(ask ?? first, ...own) };
    wakeOrNotify(services, agentId, { ...about, reason: 'task', note });
  }
}

/** The card that these tasks still form. An answer to a question that has changed since it was shown is refused. */
function findCard(services: Services, ids: readonly string[], since?: number): WaitingCard {
  if (ids.length === 0 || ids.length > maxCardTasks)
    throw new OstrelError('bad_request', 'A card holds 1 to 1000 tasks.');
  const wanted = new Set(ids);
  const named = openAmong(services, ids);
  const now = services.clock.now();
  const [card] = buildCards(named, now);
  if (card?.taskIds.length === wanted.size && (since === undefined || card.since === since)) return card;

  const open = services.tasks.repo.list({ status: openStatuses, includeSteps: true, limit: maxCardTasks });
  const others = open.filter(({ id }) => !wanted.has(id));
  const current = buildCards([...others, ...named], now).find(({ taskIds }) => taskIds.some((id) => wanted.has(id)));
  const text = current ? 'This question changed. Here is the current one.' : 'Nothing waits on this answer any more.';
  throw new OstrelError('conflict', text, { details: { card: current ?? null } });
}

/** The views of the tasks that still exist. */
function viewsOf({ tasks }: Services, ids: readonly string[]): TaskView[] {
  return ids.flatMap((id) => tasks.get(id) ?? []);
}

/** Puts a whole card off: its ask is snoozed, and its waits are followed up at `until`. */
export function laterCard(services: Services, ids: readonly string[], until: number, by: string): TaskView[] {
  const card = findCard(services, ids);
  for (const task of viewsOf(services, card.taskIds)) {
    if (task.id === card.askId && assigneeOf(task) === by) {
      snoozeTodo(services, task.id, until);
    } else if (task.status === 'waiting' && task.waitingOn) {
      const { followedUp: _, ...wait } = task.waitingOn;
      services.tasks.update(task.id, { waitingOn: { ...wait, until, later: true } }, by);
    }
  }
  return viewsOf(services, card.taskIds);
}
