import { numberOrUndefined, orNull, toJson } from '../../../common/columns.ts';
import { wordings } from '../../../common/methods/task-fields.ts';
import { type Task, taskForm, taskFromRow } from '../../../common/records/task.ts';
import { todoOrder, workOrder } from '../../../common/tasks/task-order.ts';
import { isOpenTask, rootTaskId } from '../../../common/tasks/task-state.ts';
import { ftsQuery } from '../../../common/text/search-text.ts';
import { indexText } from '../../../common/text/unparted-words.ts';
import type { Database, SqlParams, SqlValue } from '../../storage/database.ts';
import { anyOpen } from '../../storage/task-statuses.ts';
import { insideQuery } from '../../storage/words-inside.ts';
import { changedColumns, insertRow, type TableForm } from '../../storage/write-row.ts';
import { inOrder, isOpen, listQuery, type TaskFilter } from './task-filter.ts';

const ringPage = 200;
/** A to-do rung this long after its time has nothing left to ring for. */
const ringsWithinMs = 172_800_000;
const maxQuestsWithoutNote = 50;

/** What no note covers, whenever it is due. */
const oldestFirst = inOrder(['priority', 'age']);
const ownedByAgent = "assignee_kind = 'agent' AND assignee_id = :agentId";
const remindedTasks = `SELECT task_id FROM schedules
  WHERE owner_id = :agentId AND kind = 'reminder' AND active = 1 AND task_id IS NOT NULL`;

const taskTable: TableForm<Task> = {
  table: 'tasks',
  lasting: ['id', 'conversation_id', 'created_by', 'created_at', 'files', 'space_id'],
  read: taskFromRow,
  store: (task) => taskForm.store(task),
};

/** The table `tasks` and its full-text index. It holds no state: `rev` is the one guard between writers. */
export class TasksRepo {
  constructor(private readonly db: Database) {}

  get(id: string): Task | undefined {
    return this.#tasks('t.id = ?', [id])[0];
  }

  /** By id. */
  titles(ids: readonly string[]): Map<string, string> {
    const sql = 'SELECT id, title FROM tasks WHERE id IN (SELECT value FROM json_each(?))';
    return new Map(this.db.all(sql, [toJson(ids)]).map(({ id, title }) => [String(id), String(title)]));
  }

  byClientId(clientId: string): Task | undefined {
    return this.#tasks('t.client_id = ? LIMIT 1', [clientId])[0];
  }

  /** The open tasks that the app made about one thing: their client ids begin with `about`. */
  openAbout(about: string, createdBy?: string): Task[] {
    const sql = `(:createdBy IS NULL OR t.created_by = :createdBy) AND ${isOpen} AND instr(t.client_id, :about) = 1 ORDER BY t.created_at`;
    return this.#tasks(sql, { about, createdBy: orNull(createdBy) });
  }

  clientIdOf(id: string): string | undefined {
    return (
      this.db.get<{ client_id: string | null }>('SELECT client_id FROM tasks WHERE id = ?', [id])?.client_id ??
      undefined
    );
  }

  insert(task: Task, clientId?: string): void {
    this.db.tx(() => {
      insertRow(this.db, 'tasks', allColumns(task, clientId));
      this.index(task);
    });
  }

  /** False when the row changed or went since `expectedRev` was read. */
  save(task: Task, expectedRev: number): boolean {
    const changing = changedColumns(this.db, taskTable, task);
    const filling = filledColumns(task);
    const assignments = [
      ...Object.keys(changing).map((name) => `"${name}" = :${name}`),
      ...Object.keys(filling).map((name) => `${name} = COALESCE(:${name}, ${name})`),
    ];
    const sql = `UPDATE tasks SET ${assignments.join(', ')} WHERE id = :id AND rev = :expectedRev`;
    return this.db.tx(() => {
      const saved = this.db.run(sql, { ...changing, ...filling, id: task.id, expectedRev }).changes > 0;
      if (saved) this.index(task);
      return saved;
    });
  }

  /** A quest takes its to-dos with it. */
  delete(id: string): void {
    this.db.tx(() => {
      this.db.run('DELETE FROM tasks_fts WHERE rowid IN (SELECT rowid FROM tasks WHERE id = :id OR parent_id = :id)', {
        id,
      });
      this.db.run('DELETE FROM tasks WHERE id = ?', [id]);
    });
  }

  children(id: string): Task[] {
    return this.#tasks('t.parent_id = ? ORDER BY t.sort, t.created_at', [id]);
  }

  /** Parents without children have no entry. */
  childrenOf(ids: readonly string[]): Map<string, Task[]> {
    const byParent = new Map<string, Task[]>();
    const inIds = 't.parent_id IN (SELECT value FROM json_each(?)) ORDER BY t.sort, t.created_at';
    for (const child of ids.length > 0 ? this.#tasks(inIds, [toJson(ids)]) : []) {
      const parentId = String(child.parentId);
      const siblings = byParent.get(parentId);
      if (siblings) siblings.push(child);
      else byParent.set(parentId, [child]);
    }
    return byParent;
  }

  list(filter: TaskFilter = {}): Task[] {
    const { search = '' } = filter;
    const match = search.trim() ? (insideQuery(this.db, 'tasks_fts', search) ?? ftsQuery(search)) : undefined;
    if (match === '') return [];
    const { sql, params } = listQuery(filter, match);
    return this.db.all(sql, params).map(taskFromRow);
  }

  /** The open to-dos of a colleague; without one, the owner's. */
  todos(limit: number, personId?: string, skip = 0): Task[] {
    return this.#tasks(
      `t.assignee_kind = 'human' AND t.assignee_id IS ? AND t.kind = 'todo' AND ${isOpen}
       ORDER BY ${inOrder(todoOrder)}, t.rowid LIMIT +? OFFSET +?`,
      [orNull(personId), limit, skip],
    );
  }

  /** What others ask that person and what nobody has answered. */
  questionsFor(personId: string): Task[] {
    return this.#tasks(
      `t.assignee_kind = 'human' AND COALESCE(t.assignee_id, 'human') = :personId AND t.kind = 'todo'
       AND t.status = 'open' AND t.created_by <> :personId
       AND IIF(json_valid(t.widget), t.widget ->> 'type', 'timer') <> 'timer'`,
      { personId },
    );
  }

  /** The owner's to-dos, open or closed, that carry the widget with this id; oldest change first. */
  ownersByWidgetId(widgetId: string, limit: number): Task[] {
    return this.#tasks(
      `t.assignee_kind = 'human' AND COALESCE(t.assignee_id, 'human') = 'human'
       AND IIF(json_valid(t.widget), t.widget ->> 'id', NULL) = ? ORDER BY t.updated_at LIMIT +?`,
      [widgetId, limit],
    );
  }

  /** The agents whose work the file came with. */
  workersWithFile(fileId: string): string[] {
    const sql = `SELECT DISTINCT assignee_id AS id FROM tasks
      WHERE assignee_kind = 'agent' AND assignee_id IS NOT NULL AND instr(files, ?)`;
    return this.db.all(sql, [fileId]).map((row) => String(row.id));
  }

  openFor(agentId: string): Task[] {
    return this.#tasks(`${ownedByAgent} AND ${isOpen} ORDER BY ${inOrder(workOrder)}`, { agentId });
  }

  /** The id of its quest, which it may be itself, while that is open. */
  openQuestOf(task: Pick<Task, 'id' | 'parentId'>): string | undefined {
    const quest = this.get(rootTaskId(task));
    return quest && isOpenTask(quest) ? quest.id : undefined;
  }

  /** The open work of this title. One that ends with "…" was cut. */
  openCalled(title: string): Task[] {
    const start = title.endsWith('…') ? title.slice(0, -1) : undefined;
    const isCalled = start ? 'substr(t.title, 1, length(:said))' : 't.title';
    return this.#tasks(`${isCalled} = :said COLLATE NOCASE AND ${isOpen}`, { said: start || title });
  }

  /** The ids of the waiting tasks that depend on the given task. */
  waitingBehind(id: string): string[] {
    const sql = `SELECT id FROM tasks WHERE status = 'waiting' AND (instr(depends_on, :id) OR instr(waiting_on, :id))
      ORDER BY sort, rowid`;
    return this.db.all(sql, { id: toJson(id) }).map((row) => String(row.id));
  }

  /** The question that this line answers. */
  answeredIn(lineId: string): Task | undefined {
    return this.#tasks("instr(t.result, :lineId) AND t.result ->> '$.said' = :lineId", { lineId })[0];
  }

  /** The ids of the open tasks that waited on the given one until it ended. */
  releasedBy(id: string): string[] {
    const sql = `SELECT id FROM tasks WHERE status IN ${anyOpen} AND instr(ledger ->> '$.released.by', :id)
      ORDER BY sort, rowid`;
    return this.db.all(sql, { id: toJson(id) }).map((row) => String(row.id));
  }

  /**
   * People's open work whose time has come (`since` then), earliest first; the caller skips what it has rung already. Rung work
   * stays in this list while it is open, so it is read page by page: a limit would hide every newer to-do.
   */
  *ringsDue(now: number, since = Number.MIN_SAFE_INTEGER): Generator<Task> {
    let after = { at: since, id: '' };
    for (;;) {
      const page = this.#tasks(
        `t.assignee_kind = 'human' AND ${isOpen} AND t."at" <= :now AND (t."at", t.id) > (:at, :id)
         AND COALESCE(IIF(json_valid(t.ledger), t.ledger ->> 'ringedAt', NULL), 0) < t."at" + ${ringsWithinMs}
         ORDER BY t."at", t.id LIMIT ${ringPage}`,
        { now, ...after },
      );
      const last = page[ringPage - 1];
      if (last) after = { at: Number(last.at), id: last.id };
      yield* page;
      if (!last) return;
    }
  }

  nextRingAfter(now: number): number | undefined {
    const sql = `SELECT MIN(t."at") AS at FROM tasks t WHERE ${isOpen} AND t.assignee_kind = 'human' AND t."at" > ?`;
    return numberOrUndefined(this.db.get(sql, [now])?.at);
  }

  /** The open quests an agent owns or has a to-do in, where no reminder of its covers the quest or a to-do. */
  questsWithoutNote(agentId: string): Task[] {
    return this.#tasks(
      `t.kind = 'quest' AND ${isOpen}
       AND ((${ownedByAgent})
         OR t.id IN (SELECT parent_id FROM tasks WHERE ${ownedByAgent} AND status IN ${anyOpen}))
       AND t.id NOT IN (${remindedTasks})
       AND NOT EXISTS (SELECT 1 FROM tasks step WHERE step.parent_id = t.id AND step.id IN (${remindedTasks}))
       ORDER BY ${oldestFirst} LIMIT ${maxQuestsWithoutNote}`,
      { agentId },
    );
  }

  /** An agent's loose to-dos that no reminder covers. Paused ones and those behind other tasks need none. */
  todosWithoutNote(agentId: string): Task[] {
    return this.#tasks(
      `t.kind = 'todo' AND t.parent_id IS NULL AND ${isOpen} AND ${ownedByAgent} AND t.id NOT IN (${remindedTasks})
       ORDER BY ${oldestFirst}`,
      { agentId },
    ).filter(
      ({ status, waitingOn }) => status !== 'waiting' || (waitingOn?.on !== 'paused' && waitingOn?.on !== 'task'),
    );
  }

  /** The to-dos for people that were made from one line, newest first. */
  personTodosOfLine(messageId: string): Task[] {
    return this.#tasks(`t.message_id = ? AND +t.assignee_kind = 'human' ORDER BY t.created_at DESC`, [messageId]);
  }

  /** What agents asked a person in a chat, or elsewhere about the task whose room it is, in lines from then on. */
  openAsksIn(chatId: string, personId: string, since: number): Task[] {
    return this.#tasks(
      `(t.conversation_id = :chatId OR t.parent_id = :chatId) AND t.assignee_kind = 'human' AND ${isOpen}
       AND COALESCE(t.assignee_id, 'human') = :personId AND t.created_by NOT IN ('human', 'system')
       AND (SELECT created_at FROM messages WHERE id = t.message_id) >= :since
       AND t.widget ->> 'type' NOT IN ('timer', 'app') ORDER BY t.created_at`,
      { chatId, personId, since },
    );
  }

  /** The newest open to-do for a person that this author's block with that id made in the chat. */
  openByBlockId(chatId: string, blockId: string, authorId: string): Task | undefined {
    return this.#tasks(
      `t.assignee_kind = 'human' AND ${isOpen} AND t.created_by = :authorId
       AND IIF(json_valid(t.widget), t.widget ->> 'id', NULL) = :blockId
       AND (SELECT conversation_id FROM messages WHERE id = t.message_id) = :chatId
       ORDER BY t.created_at DESC LIMIT 1`,
      { chatId, blockId, authorId },
    )[0];
  }

  index(task: Task): void {
    const row = this.db.get<{ rowid: number }>('SELECT rowid FROM tasks WHERE id = ?', [task.id]);
    if (!row) return;
    this.db.run('DELETE FROM tasks_fts WHERE rowid = ?', [row.rowid]);
    this.addToIndex(row.rowid, task);
  }

  /** A task that is not in there yet. */
  addToIndex(rowid: number | bigint, task: Task): void {
    const text = indexText([...wordings.map((name) => task[name] ?? ''), task.result?.summary ?? ''].join(' '));
    if (text)
      this.db.run('INSERT OR REPLACE INTO tasks_fts (rowid, task_id, text) VALUES (?, ?, ?)', [rowid, task.id, text]);
  }

  #tasks(condition: string, params: SqlParams): Task[] {
    return this.db.all(`SELECT t.* FROM tasks t WHERE ${condition}`, params).map(taskFromRow);
  }
}

type Columns = Record<string, SqlValue>;

/** What a save fills but never clears: null keeps what is stored. */
function filledColumns(task: Task): Columns {
  const { files, space_id } = taskForm.store(task);
  return { files: task.files?.length ? files : null, space_id, ...originColumns(task) };
}

function allColumns(task: Task, clientId: string | undefined): Columns {
  return { ...taskForm.store(task), ...originColumns(task), client_id: orNull(clientId) };
}

function originColumns({ origin }: Task): Columns {
  return origin?.source ? { source: origin.source, source_label: origin.label } : { source: null, source_label: null };
}
