import { dropUndefined } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import type { CardOption, WaitingCard } from '../../../common/tasks/cards/waiting-card.ts';
import type { Services } from '../../services.ts';
import { tryAccountOfTurn } from '../../sync/far/agent-models.ts';
import { answerAsk, refuseOthersAsk } from '../asks/answer-ask.ts';
import { findCard, viewsOf } from './find-card.ts';
import { releaseWaiting, wakeReleased } from './release-waiting.ts';

export interface CardAnswer {
  ids: readonly string[];
  reply?: string;
  choice?: string;
  decline?: boolean;
  since?: number;
}

/** One answer for every task on a card: the waiting ones go on, the ask is answered, their agents are woken. */
export function answerCard(
  services: Services,
  { ids, reply: typed, choice, decline = false, since }: CardAnswer,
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
  const answered = { by, question: card.question, text, ask };

  const waiting = viewsOf(services, card.waiting);
  const released = waiting.map((task) => releaseWaiting(services, task, answered));
  for (const { assigneeId, waitingOn } of waiting)
    if (assigneeId && waitingOn?.gaveUp) void tryAccountOfTurn(services, assigneeId, waitingOn.gaveUp);
  try {
    if (ask) answerAsk(services, { taskId: ask.id, answer: widgetAnswer(ask, { reply, choice, decline }, text), by });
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
function widgetAnswer({ widget }: Task, { reply, choice, decline }: Omit<CardAnswer, 'ids'>, text: string): JsonObject {
  switch (widget?.type) {
    case 'approve':
      return dropUndefined({ approved: !decline, note: reply });
    case 'review':
      return dropUndefined({ verdict: decline ? 'Decline' : 'Accept', note: reply });
    case 'choice':
      return dropUndefined({ choice, other: choice === undefined ? text : reply });
    default:
      return dropUndefined({ done: true, note: reply });
  }
}
