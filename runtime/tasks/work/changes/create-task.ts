import { dropUndefined, setFields } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId, systemId } from '../../../../common/ids.ts';
import { type Changeable, changeable } from '../../../../common/methods/task-fields.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { newRecordId } from '../../../numbers/new-record-id.ts';
import type { Services } from '../../../services.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { refuseFlood } from '../../../visibility/bring-limit.ts';
import { hasOwnersSay } from '../../../visibility/partner.ts';
import { checkTodoWidget, markRungWhenPast } from '../../schedules/timer-todos.ts';
import { tellCreated } from '../announcements/tell-created.ts';
import { checkGiveRights, requireLiveAgent } from '../giving/give-rights.ts';
import type { WorkTarget } from '../giving/work-target.ts';
import { noteTyped } from '../own-texts.ts';
import { applyDependencies, validateDependencies } from '../structure/dependencies.ts';
import { questForNewTask } from '../structure/quest-rules.ts';
import { type CreateOptions, type NewTask, newLedger, originOfNewTask, spaceOfNewTask } from './new-task.ts';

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
    const view = tasks.emit(task);
    tasks.emitStored(quest?.id);
    tellCreated(services, task);
    return view;
  });
}

function checkedOwner(services: Services, { assigneeKind, assigneeId, createdBy, widget }: NewTask): WorkTarget {
  const kind = assigneeKind ?? (assigneeId ? 'agent' : 'human');
  if (kind === 'team') return { kind };
  const owner = { kind, id: assigneeId === humanId ? undefined : assigneeId };
  if (kind === 'agent') requireLiveAgent(services, owner.id);
  checkGiveRights(services, createdBy, owner, { widget });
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
  };
  if (dependencies) applyDependencies(services, task, dependencies, now);
  if (hasOwnersSay(services, createdBy) && !input.repeats && !options.isQuote) noteTyped(task);
  markRungWhenPast(task, undefined, now);
  return dropUndefined(task);
}

function wordsOf(input: NewTask): Pick<NewTask, Changeable> {
  const words = Object.values(changeable).map((field) => [field, input[field]]);
  return Object.fromEntries(words) as Pick<NewTask, Changeable>;
}
