import type { IndexedBlock } from '../../../common/blocks/message/message-blocks.ts';
import { throwNotFound } from '../../../common/errors.ts';
import { humanId, isHumanId, systemId } from '../../../common/ids.ts';
import type { Message, StatusLine } from '../../../common/records/message.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import type { RepeatPreset } from '../../../common/tasks/todo-repeat.ts';
import { ChatActivity } from '../../org/delivery/chat-activity.ts';
import { taskRoomNote } from '../../org/task-rooms/room-note.ts';
import { checkNoRequestTodo } from '../../security/requests/request-todo.ts';
import type { Services } from '../../services.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { chatTitleOf, chatTitlesOf } from '../../visibility/chat-title-of.ts';
import { companysAmong } from '../../visibility/company-chats.ts';
import { type AnswerInput, answerAsk } from '../asks/answer-ask.ts';
import { answerByReply } from '../asks/answer-by-reply.ts';
import type { TodoRef } from '../asks/block-todo.ts';
import { changeWidget } from '../asks/change-widget.ts';
import { ingestBlocks } from '../asks/ingest-blocks.ts';
import { stopRepeating } from '../asks/repeating-todo.ts';
import { snoozeTodo } from '../asks/snooze-todo.ts';
import { answerCard, type CardAnswer, laterCard } from '../cards/answer-card.ts';
import type { TaskFilter } from '../store/task-filter.ts';
import { TasksRepo } from '../store/tasks-repo.ts';
import { TaskVerifier } from '../watch/task-verifier.ts';
import { awaitPlacing, type CreateOptions, createTask, createTaskFor, type NewTask } from './changes/create-task.ts';
import { deleteTask } from './changes/delete-task.ts';
import { type FinishInput, finishTask } from './changes/finish-task.ts';
import { type PauseOptions, pauseTask, resumeOnReply, resumeTask } from './changes/pause-task.ts';
import type { TaskPatch } from './changes/task-patch.ts';
import { undoChange } from './changes/undo-change.ts';
import { updateTask } from './changes/update-task.ts';
import { type GiveRequest, giveByWords } from './giving/give-task.ts';
import type { TaskRoute } from './giving/work-target.ts';
import { mutateTask, type TaskEdit } from './mutate-task.ts';
import { handOverItem } from './structure/checklist-items.ts';
import { runAgain } from './structure/run-again.ts';
import { TakenTurnGrace } from './taken/stop-task-turns.ts';

/**
 * The one door through which work is made and changed. It keeps no task in memory. Called inside a transaction,
 * it announces after the commit. A target (`to`) is an agent or person id, "human", "me" or "team".
 */
export class TaskService {
  readonly repo: TasksRepo;
  readonly verifier: TaskVerifier;
  readonly takenTurnGrace: TakenTurnGrace;
  readonly #activity: ChatActivity;
  readonly #unsubscribes: (() => void)[];

  constructor(private readonly services: Services) {
    this.repo = new TasksRepo(services.db);
    this.verifier = new TaskVerifier(services);
    this.takenTurnGrace = new TakenTurnGrace(services);
    this.#activity = new ChatActivity(services.bus, ({ tasks }) => this.emitStored(...tasks));
    this.#unsubscribes = [
      this.#activity.dispose,
      services.bus.on('ids.moved', () => this.verifier.forgetAll()),
      services.bus.on('message.created', (line) => {
        if (cameFromElsewhere(line)) return;
        resumeOnReply(services, line);
        answerByReply(services, line);
      }),
    ];
  }

  dispose(): void {
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    this.takenTurnGrace.stop();
  }

  get(id: string): TaskView | undefined {
    const task = this.repo.get(id);
    return task && taskView(this.services, task);
  }

  require(id: string): Task {
    return this.repo.get(id) ?? throwNotFound('Task', { taskId: id });
  }

  requireView(id: string): TaskView {
    return taskView(this.services, this.require(id));
  }

  list(filter?: TaskFilter): TaskView[] {
    return this.views(this.repo.list(filter));
  }

  /** The owner's open ones, or a colleague's. All of them, unless `limit` bounds them. */
  todos(limit = -1, personId?: string, skip?: number): TaskView[] {
    return this.views(this.repo.todos(limit, personId, skip));
  }

  openFor(agentId: string): TaskView[] {
    return this.views(this.repo.openFor(agentId));
  }

  views(tasks: readonly Task[]): TaskView[] {
    return taskViews(this.services, tasks);
  }

  isRunning(taskId: string, agentId?: string): boolean {
    return this.#activity.running(taskId, agentId);
  }

  create(input: NewTask, options: CreateOptions = {}): TaskView {
    return createTask(this.services, input, options);
  }

  /** Does not wait for team work to be placed; `placed` does. */
  async createTo(input: NewTask, to: string, options: CreateOptions & { route?: TaskRoute } = {}): Promise<TaskView> {
    return createTaskFor(this.services, input, to, options);
  }

  placed(taskId: string, route?: TaskRoute, giverId?: string): Promise<TaskView | undefined> {
    return awaitPlacing(this.services, taskId, route, giverId);
  }

  update(id: string, patch: TaskPatch, by: string, rev?: number): TaskView {
    return updateTask(this.services, this.#changeableBy(by, id), patch, by, rev);
  }

  async give(id: string, to: string, by: string, request: GiveRequest = {}): Promise<TaskView> {
    return giveByWords(this.services, this.#changeableBy(by, id), to, by, request);
  }

  finish(id: string, input: FinishInput, by: string): TaskView {
    finishTask(this.services, this.#changeableBy(by, id), input, by);
    return this.requireView(id);
  }

  undo(id: string, by: string, changeId?: string): TaskView {
    undoChange(this.services, this.#changeableBy(by, id), by, changeId);
    return this.requireView(id);
  }

  remove(id: string, by: string): void {
    deleteTask(this.services, this.#changeableBy(by, id), by);
  }

  pause(id: string, by: string, options?: PauseOptions): TaskView {
    const paused = pauseTask(this.services, this.#changeableBy(by, id), by, options);
    return paused ? this.emit(paused) : this.requireView(id);
  }

  resume(id: string, by: string): TaskView {
    const resumed = resumeTask(this.services, this.require(id), by);
    return resumed ? this.emit(resumed) : this.requireView(id);
  }

  /** Gives the task made for the item. */
  handOverItem(taskId: string, itemId: string, to: string, by: string): Promise<TaskView> {
    return handOverItem(this.services, taskId, itemId, to, by);
  }

  runAgain(taskId: string, by: string, { title }: { title?: string } = {}): Promise<TaskView> {
    return runAgain(this.services, taskId, by, title);
  }

  /** The one guarded write. It announces nothing; with `rev` it refuses a task that has changed since. */
  mutate(id: string, edit: TaskEdit, rev?: number): Task {
    return mutateTask(this.services, id, edit, rev);
  }

  emit(task: Task): TaskView {
    const view = taskView(this.services, task);
    this.services.db.afterCommit(() => this.services.bus.emit('task.upserted', view));
    return view;
  }

  /** Emits the stored state of each task; missing tasks are skipped. */
  emitStored(...ids: (string | undefined)[]): void {
    for (const id of ids) {
      const task = id && this.repo.get(id);
      if (task) this.emit(task);
    }
  }

  /** A status line in the task's room, by default a note. */
  line(task: Task, line: Partial<StatusLine> & { text: string }, by = systemId): void {
    taskRoomNote(this.services, task.id, { type: 'note', ...line, details: { taskId: task.id, ...line.details } }, by);
  }

  ingestBlocks(line: Message, blocks: IndexedBlock[]): TaskView[] {
    return ingestBlocks(this.services, line, blocks);
  }

  answer(input: AnswerInput): TaskView | undefined {
    return answerAsk(this.services, input);
  }

  changeWidget(taskId: string, change: { type: string; repeat?: RepeatPreset; by: string }): TaskView {
    return changeWidget(this.services, taskId, change);
  }

  snooze(todo: TodoRef, at: number, now?: number): TaskView {
    return snoozeTodo(this.services, todo, at, now);
  }

  stopRepeating(taskId: string, by: string): TaskView {
    return stopRepeating(this.services, taskId, by);
  }

  answerCard(answer: CardAnswer, by: string): TaskView[] {
    return answerCard(this.services, answer, by);
  }

  laterCard(ids: string[], until: number, by: string): TaskView[] {
    return laterCard(this.services, ids, until, by);
  }

  #changeableBy(by: string, id: string): Task {
    if (!isHumanId(by) && by !== systemId) checkNoRequestTodo(this.services, id);
    return this.require(id);
  }
}

/** One query for all their to-dos, one for their chats, and one for whose they are. */
function taskViews(services: Services, tasks: readonly Task[]): TaskView[] {
  const children = services.tasks.repo.childrenOf(tasks.map(({ id }) => id));
  const chatIds = new Set(tasks.flatMap(({ conversationId }) => conversationId ?? []));
  const titles = chatTitlesOf(services, [...chatIds], humanId);
  const placed = placing(services, [...tasks, ...[...children.values()].flat()]);
  return tasks.map((task) => {
    const title = task.conversationId && titles.get(task.conversationId);
    return viewOf(services, placed(task), children.get(task.id)?.map(placed), title);
  });
}

function taskView(services: Services, task: Task): TaskView {
  const { id, conversationId } = task;
  const title = conversationId && chatTitleOf(services, conversationId, humanId);
  const children = services.tasks.repo.children(id);
  const placed = placing(services, [task, ...children]);
  return viewOf(services, placed(task), children.map(placed), title);
}

/** Says of each of them whether it is the company's, on a member's PC. */
function placing(services: Services, tasks: readonly Task[]): (task: Task) => Task {
  const ids = tasks.map(({ id }) => id);
  const companys = companysAmong(services, 'tasks', ids);
  return (task) => (companys.has(task.id) ? { ...task, ofCompany: true } : task);
}

function viewOf(services: Services, task: Task, steps: Task[] = [], conversationTitle = ''): TaskView {
  const progress = { done: steps.filter(({ status }) => status === 'done').length, total: steps.length };
  return { ...task, steps, progress, conversationTitle, running: services.tasks.isRunning(task.id) };
}
