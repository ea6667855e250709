import { dropUndefined, type EachField, setFields } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId, isHumanId, systemId } from '../../../../common/ids.ts';
import { type Changeable, changeable, type PlainField } from '../../../../common/methods/task-fields.ts';
import { chatOrigin, normalizeOrigin, type Origin, origins } from '../../../../common/origin.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { AssigneeKind, Task, TaskView, WaitingOn } from '../../../../common/records/task.ts';
import type { TaskLedger } from '../../../../common/records/task-ledger.ts';
import { maxSteps, type StepInput, storeSteps } from '../../../../common/tasks/steps.ts';
import { assigneeOf, assignerOf, waitsOnTasks } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { newRecordId } from '../../../numbers/new-record-id.ts';
import { hideQuotedNote } from '../../../org/task-rooms/quotes.ts';
import { taskSpaceOf } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { refuseFlood } from '../../../visibility/bring-limit.ts';
import { chatTitleOf } from '../../../visibility/chat-title-of.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { hasOwnersSay, isPartnerHere } from '../../../visibility/partner.ts';
import { answersNow, colleaguesNow, homeNow } from '../../../visibility/turn-now.ts';
import { checkTodoWidget, markRungWhenPast } from '../../schedules/timer-todos.ts';
import { afterWrite } from '../after-write.ts';
import { tellChanged } from '../announcements/tell-changed.ts';
import { checkGiveRights, requireLiveAgent } from '../giving/give-rights.ts';
import { placeTask, tellNewOwner } from '../giving/owner-change.ts';
import type { RepeatedWords } from '../giving/repeated-words.ts';
import { parseWorkTarget, storeTaskRoute, type TaskRoute, type WorkTarget } from '../giving/work-target.ts';
import { noteTyped } from '../own-texts.ts';
import { applyDependencies, validateDependencies } from '../structure/dependencies.ts';
import { questForNewTask } from '../structure/quest-rules.ts';

export function createTask(services: Services, input: NewTask, options: CreateOptions): TaskView {
  const { tasks } = services;
  if (input.conversationId) services.chats.require(input.conversationId);
  if (!input.title.trim()) throw new OstrelError('bad_request', 'A task needs a title.');
  const clientId = options.clientId ?? (input.clientId ? `cli:${input.clientId}` : undefined);
  const stored = clientId ? tasks.repo.byClientId(clientId) : undefined;
  if (stored) {
    // Callers choose their own ids, so one that guesses another's must not be handed that task.
    const foreign = options.clientId === undefined && stored.createdBy !== input.createdBy;
    if (foreign) throw new OstrelError('conflict', 'This client id names another task.');
    return tasks.requireView(stored.id);
  }

  const quest = questForNewTask(services, input);
  const owner = checkedOwner(services, input);
  const task = taskRecord(services, input, options, owner, quest);
  refuseFlood(services, input.createdBy, 'tasks');
  // The owner's wake is stored with the task: a repeated request finds the task and tells nobody.
  return services.db.tx(() => {
    tasks.repo.insert(task, clientId);
    if (quest?.kind === 'todo') tasks.mutate(quest.id, (draft) => setFields(draft, { kind: 'quest' }));
    const made = hideQuotedNote(services, task);
    const view = tasks.emit(made);
    tasks.emitStored(quest?.id);
    tellCreated(services, made);
    return view;
  });
}

function checkedOwner(services: Services, task: NewTask): WorkTarget {
  const { assigneeKind, assigneeId, createdBy } = task;
  const kind = assigneeKind ?? (assigneeId ? 'agent' : 'human');
  if (kind === 'team') return { kind };
  const owner = { kind, id: assigneeId === humanId ? undefined : assigneeId };
  if (kind === 'agent') requireLiveAgent(services, owner.id);
  checkGiveRights(services, createdBy, owner, task);
  return owner;
}

function taskRecord(services: Services, input: NewTask, options: CreateOptions, owner: WorkTarget, quest?: Task): Task {
  const { createdBy, waitingOn, dependsOn } = input;
  const now = services.clock.now();
  const prepared =
    input.widget && owner.kind === 'human'
      ? checkTodoWidget(input.widget, now, options.runtimeWidget ? systemId : createdBy, personZone(services))
      : { widget: input.widget, at: undefined };
  const dependencies = dependsOn?.length ? validateDependencies(services, undefined, quest?.id, dependsOn) : undefined;

  const task: Task = {
    ...wordsOf(input),
    id: options.id ?? newRecordId(services.db, 'task', now, createdBy),
    kind: input.kind ?? 'todo',
    title: input.title.trim(),
    notes: input.notes ?? '',
    status: waitingOn ? 'waiting' : 'open',
    waitingOn: waitingOn && { ...waitingOn, since: now },
    assigneeKind: owner.kind,
    assigneeId: owner.id,
    assignedBy: input.assignedBy === createdBy ? undefined : input.assignedBy,
    createdBy,
    priority: input.priority ?? 0,
    sort: now,
    rev: 0,
    ledger: newLedger(services, input, options, owner.kind, now),
    conversationId: options.anchor?.conversationId,
    messageId: options.anchor?.id,
    parentId: quest?.id,
    spaceId: spaceOfNewTask(services, input, quest),
    origin: originOfNewTask(services, input, quest),
    at: input.at === undefined ? prepared.at : Math.round(input.at),
    private: input.private || undefined,
    widget: prepared.widget,
    files: input.files?.length ? structuredClone(input.files) : undefined,
    createdAt: now,
    updatedAt: now,
  } satisfies EachField<Omit<Task, 'dependsOn' | 'ofCompany' | 'completedAt' | 'result'>>;
  if (dependencies) applyDependencies(services, task, dependencies, now);
  if (hasOwnersSay(services, createdBy) && !input.repeats && !options.isQuote) noteTyped(task);
  markRungWhenPast(task, undefined, now);
  return dropUndefined(task);
}

function wordsOf(input: NewTask): EachField<Partial<Pick<Task, Changeable>>> {
  const words = Object.values(changeable).map((field) => [field, input[field] ?? undefined]);
  return Object.fromEntries(words) as EachField<Partial<Pick<Task, Changeable>>>;
}

type Plain = { [Name in PlainField]?: Task[Name] | null };
type Content = Exclude<Changeable, PlainField> | 'kind' | 'widget' | 'files' | 'dependsOn';
type Placing = 'parentId' | 'assigneeKind' | 'assigneeId' | 'assignedBy' | 'spaceId' | 'origin';

/** A wait as a caller gives it; its start is the service's to set. */
export type NewWait = Omit<WaitingOn, 'since'>;

export interface NewTask
  extends Plain,
    Partial<Pick<Task, Content | Placing>>,
    Pick<TaskLedger, 'plan' | 'behind' | 'quoted'> {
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

export interface CreateOptions extends Pick<TaskLedger, 'team' | 'askedIn' | 'askedFor' | 'hearing'> {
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

function newLedger(
  services: Pick<Services, 'pcs'>,
  input: NewTask,
  options: CreateOptions,
  kind: AssigneeKind,
  now: number,
): TaskLedger {
  const { checklist, repeats, quoted } = input;
  const { item, again } = repeats ?? {};
  const { askedIn, askedFor, hearing } = options;
  const team = (kind === 'team' && options.team?.trim()) || undefined;
  const ledger = dropUndefined<TaskLedger>({ movedAt: now, item, again, team, askedIn, askedFor, quoted, hearing });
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

function spaceOfNewTask(services: Services, input: NewTask, quest: Task | undefined): string | undefined {
  const chat = input.conversationId ? services.chats.get(input.conversationId) : undefined;
  return (
    input.spaceId ??
    chat?.spaceId ??
    (quest && taskSpaceOf(services, quest)) ??
    services.agents.get(input.createdBy)?.spaceId
  );
}

function originOfNewTask(services: Services, input: NewTask, quest: Task | undefined): Origin {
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

function tellCreated(services: Services, task: Task): void {
  const by = task.createdBy;
  // An ask shows in the room by its own line.
  const isAsk = task.assigneeKind === 'human' && task.widget && !isHumanId(by) && by !== systemId;
  if (task.parentId && !task.messageId && !isAsk) {
    services.tasks.line(
      task,
      { text: `Part: ${cutText(task.title, 60)} · ${memberDisplayName(services, assigneeOf(task))}` },
      by,
    );
  }
  if (task.status === 'waiting' && !(waitsOnTasks(task) && task.dependsOn)) {
    tellChanged(services, { ...task, status: 'open', waitingOn: undefined }, task, by);
    if (task.assigneeKind === 'agent') return;
  }
  // Work behind other tasks reaches its owner when it is released, but it needs one before that.
  if (!waitsOnTasks(task) || task.assigneeKind === 'team')
    afterWrite(services, task, () => tellNewOwner(services, task, by));
}

export function createTaskFor(
  services: Services,
  input: NewTask,
  to: string,
  { route, ...options }: CreateOptions & { route?: TaskRoute },
): TaskView {
  const { kind, id } = parseWorkTarget(to, input.createdBy);
  const task = services.tasks.create({ ...input, assigneeKind: kind, assigneeId: id }, options);
  afterWrite(services, task, () => storeTaskRoute(services, task, route, input.createdBy));
  return task;
}

export async function awaitPlacing(
  services: Services,
  taskId: string,
  route?: TaskRoute,
  giverId?: string,
): Promise<TaskView | undefined> {
  await placeTask(services, taskId);
  const task = services.tasks.get(taskId);
  if (task) storeTaskRoute(services, task, route, giverId ?? assignerOf(task));
  return task;
}
