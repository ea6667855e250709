import { dropUndefined } from '../../../../common/columns.ts';
import { humanId, isHumanId, systemId } from '../../../../common/ids.ts';
import type { Changeable } from '../../../../common/methods/task-fields.ts';
import { chatOrigin, normalizeOrigin, type Origin, origins } from '../../../../common/origin.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { AssigneeKind, Task, WaitingOn } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { maxSteps, type StepInput, storeSteps } from '../../../../common/tasks/steps.ts';
import { taskSpaceOf } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { chatTitleOf } from '../../../visibility/chat-title-of.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';
import { answersNow, colleaguesNow, homeNow } from '../../../visibility/turn-now.ts';
import type { RepeatedWords } from '../giving/repeated-words.ts';

type Content = Changeable | 'kind' | 'widget' | 'files' | 'dependsOn';
type Placing = 'parentId' | 'assigneeKind' | 'assigneeId' | 'assignedBy' | 'spaceId' | 'origin';

/** A wait as a caller gives it; its start is the service's to set. */
export type NewWait = Omit<WaitingOn, 'since'>;

export interface NewTask extends Partial<Pick<Task, Content | Placing>>, Pick<TaskLedger, 'plan' | 'behind'> {
  title: string;
  createdBy: string;
  /** Which task's words it repeats, and whose those are. */
  repeats?: Pick<TaskLedger, 'item' | 'again'> & RepeatedWords;
  /** Gives the task its space and origin; only an anchor ties it to the chat. */
  conversationId?: string;
  private?: boolean;
  waitingOn?: NewWait;
  checklist?: StepInput[];
  /** The creator's own id of the task: sent again, it gives the stored task and changes nothing. */
  clientId?: string;
}

export interface CreateOptions extends Pick<TaskLedger, 'team' | 'askedIn' | 'askedFor'> {
  /** Where several PCs may make the same one while apart. */
  id?: string;
  /** A full client id, with its prefix. */
  clientId?: string;
  /** The line the work comes from. */
  anchor?: Pick<Message, 'id' | 'conversationId'>;
  /** Its words, or some of them, may be somebody else's: they come from a line of theirs, or were pasted. */
  isQuote?: boolean;
  /** The runtime made the widget, so it need not be an ask. */
  runtimeWidget?: boolean;
}

export function newLedger(
  services: Pick<Services, 'pcs'>,
  input: NewTask,
  options: CreateOptions,
  kind: AssigneeKind,
  now: number,
): TaskLedger {
  const { checklist, repeats } = input;
  const { item, again } = repeats ?? {};
  const { askedIn, askedFor } = options;
  const team = (kind === 'team' && options.team?.trim()) || undefined;
  const ledger = dropUndefined<TaskLedger>({ movedAt: now, item, again, team, askedIn, askedFor });
  const behind = [...new Set([...(input.behind ?? []), ...(repeats?.behind ?? []), ...colleaguesNow()])];
  if (behind.length > 0) ledger.behind = behind;
  const giver = input.assignedBy ?? input.createdBy;
  if (isPartnerHere(services, giver)) ledger.partner = giver;
  const answers = [...new Set([...(repeats?.answers ?? []), ...answersNow()])];
  if (answers.length > 0) ledger.answers = answers;
  const toldAtHome = homeNow() ?? repeats?.toldAtHome;
  if (toldAtHome) ledger.toldAtHome = toldAtHome;
  if (repeats?.typed) ledger.typed = repeats.typed;
  // An agent that gives a person's request to a colleague hears how it ends, as the person does.
  const { assignedBy, assigneeId, createdBy } = input;
  if (
    assignedBy &&
    kind !== 'human' &&
    !isHumanId(createdBy) &&
    ![assignedBy, assigneeId, systemId].includes(createdBy)
  ) {
    ledger.givers = [assignedBy, createdBy];
  }
  const plan = input.plan?.flatMap((text) => text.trim() || []) ?? [];
  if (checklist?.length) storeSteps(ledger, checklist);
  else if (plan.length > 0) ledger.plan = plan.slice(0, maxSteps);
  return ledger;
}

export function spaceOfNewTask(services: Services, input: NewTask, quest: Task | undefined): string | undefined {
  const chat = input.conversationId ? services.chats.get(input.conversationId) : undefined;
  return (
    input.spaceId ??
    chat?.spaceId ??
    (quest && taskSpaceOf(services, quest)) ??
    services.agents.get(input.createdBy)?.spaceId
  );
}

export function originOfNewTask(services: Services, input: NewTask, quest: Task | undefined): Origin {
  const { conversationId, createdBy } = input;
  return (
    normalizeOrigin(input.origin) ??
    (conversationId ? originOfChat(services, conversationId) : undefined) ??
    quest?.origin ??
    originOfTurns(services, createdBy) ??
    (isHumanId(createdBy) ? origins.todoList : origins.system)
  );
}

function originOfChat(services: Services, chatId: string): Origin {
  return services.tasks.repo.get(chatId)?.origin ?? chatOrigin(chatId, chatTitleOf(services, chatId, humanId));
}

function originOfTurns({ turns, tasks }: Services, agentId: string): Origin | undefined {
  return turns
    .activity()
    .filter((turn) => turn.agentId === agentId)
    .map(({ origin, taskId }) => origin ?? (taskId ? tasks.repo.get(taskId)?.origin : undefined))
    .find(Boolean);
}
