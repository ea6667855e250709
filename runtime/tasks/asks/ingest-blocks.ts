import { asksForTodo, hasSecretField, isImportantAsk } from '../../../common/blocks/ask-rules.ts';
import type { AskBlock, BlockWarning } from '../../../common/blocks/block.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import {
  appTodoBlocks,
  type IndexedBlock,
  textWithoutBlocks,
  uiBlockAt,
  uiBlocksOf,
} from '../../../common/blocks/message/message-blocks.ts';
import { leftOutText } from '../../../common/blocks/normalize/normalizer.ts';
import { canonicalJson } from '../../../common/canonical-json.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import { type JsonObject, trimmed } from '../../../common/json.ts';
import { textPortion } from '../../../common/portion.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { makeAppAnchor } from '../../../common/tasks/app-anchor.ts';
import { askTitle } from '../../../common/tasks/asks/ask-title.ts';
import { isClosedStatus, isOpenTask } from '../../../common/tasks/task-state.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { mergeEdits } from '../../../common/text/merge-edits.ts';
import { joined, quoted } from '../../../common/text/wording.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { speakersOf } from '../../turns/input/speakers.ts';
import { checkTodoWidget, todoTime } from '../schedules/timer-todos.ts';
import { askedPerson } from './asked-person.ts';
import { blockClientId, blockTodo } from './block-todo.ts';

const maxNotesChars = 1000;

/** Makes the to-dos of a message's asks and mini-apps, once, and gives them in that order. */
export function ingestBlocks(services: Services, line: Message, blocks: IndexedBlock[]): TaskView[] {
  const asks = blocks.flatMap(({ index, block, warnings }) =>
    isAskBlock(block) && block.todo !== false
      ? (ingestAsk(services, line, block, index, notesOf(block, line.body, warnings)) ?? [])
      : [],
  );
  return [...asks, ...ingestApps(services, line)];
}

/**
 * The line is about to read `after`, written by its agent: its open questions are asked in these words, and new ones become
 * to-dos. To be called while the line still has its former words.
 */
export function followRewording(services: Services, line: Message, after: string): void {
  const rewritten = { ...line, body: after };
  for (const { index, block, warnings } of uiBlocksOf(after)) {
    if (!isAskBlock(block) || block.todo === false) continue;
    const before = uiBlockAt(line.body, index);
    const todo = blockTodo(services, line.id, index);
    const notes = notesOf(block, after, warnings);
    if (!todo && !(before && isAskBlock(before) && asksForTodo(before))) {
      // "In an hour" counts from when it was written.
      ingestAsk(services, { ...rewritten, createdAt: services.clock.now() }, block, index, notes);
    }
    // It may be asked in a later line by now, or be the app's own.
    const isAskedHere = todo && isOpenTask(todo) && todo.messageId === line.id && todo.createdBy === line.authorId;
    const isSame = canonicalJson(before) === canonicalJson(block);
    if (!isAskedHere || !before || (isSame && textWithoutBlocks(line.body) === textWithoutBlocks(after))) continue;
    const asked = askedAnew(services, todo, before, block);
    services.tasks.emit(reword(services, todo, rewritten, notes, asked));
  }
  const known = appTodoBlocks(line.body).map(({ index }) => index);
  ingestApps(services, rewritten, known);
}

interface Asked {
  title: string;
  block: AskBlock;
  widget: JsonObject;
  /** Nothing leaves the to-do at its time, and `null` takes that from it. */
  at?: number | null;
}

/** The person may have given the to-do another title, kind or time since, or it has moved on to its next one. */
function askedAnew(services: Services, todo: Task, before: JsonObject, block: AskBlock): Asked {
  const { createdBy, widget: stored = {} } = todo;
  const [now, zone] = [services.clock.now(), personZone(services)];
  const title = todo.title === askTitle(before) ? askTitle(block) : todo.title;
  if (stored.type !== block.type) return { title, block, widget: stored };
  const { widget, at = todoTime(block.due, now, zone) ?? null } = checkTodoWidget(block, now, createdBy, zone);
  if (timesIn(before) !== timesIn(block)) return { title, block, widget, at };
  return { title, block, widget: dropUndefined({ ...widget, at: stored.at, repeat: stored.repeat }) };
}

function timesIn({ at, duration, due, repeat }: JsonObject): string {
  return canonicalJson([at, duration, due, repeat]);
}

function ingestAsk(
  services: Services,
  line: Message,
  block: AskBlock,
  index: number,
  notes: string,
): TaskView | undefined {
  const { repo } = services.tasks;
  const clientId = blockClientId(line.id, index);
  const { id } = block;
  const known =
    repo.byClientId(clientId) ?? repo.personTodosOfLine(line.id).find(({ widget }) => id && widget?.id === id);
  if (known) return services.tasks.get(known.id);

  const earlier = id ? repo.openByBlockId(line.conversationId, id, line.authorId) : undefined;
  if (!asksForTodo(block) && !earlier) return undefined;
  if (earlier) return askAgain(services, earlier, line, block, notes);
  const priority = isImportantAsk(block) ? 1 : 0;
  const at = todoTime(block.due, line.createdAt, personZone(services));
  const todo = { ...todoOfLine(services, line, block), title: askTitle(block), notes, priority, at };
  return services.tasks.create(todo, { clientId, anchor: line });
}

/** The open to-do moves to the new line, in place of a second one. */
function askAgain(services: Services, earlier: Task, line: Message, block: AskBlock, notes: string): TaskView {
  const asked = checkTodoWidget(block, line.createdAt, line.authorId, personZone(services));
  const moved = reword(services, earlier, line, notes, { title: askTitle(block), block, ...asked });
  if (moved.title !== earlier.title) tellReplaced(services, line, earlier);
  return services.tasks.emit(moved);
}

function reword(services: Services, earlier: Task, line: Message, notes: string, asked: Asked): Task {
  const { title, block, widget, at } = asked;
  const { colleagues } = speakersOf(services, '', [line]);
  const isHere = earlier.messageId === line.id;
  const before = services.chats.message(earlier.messageId ?? '')?.body;
  return services.tasks.mutate(earlier.id, (task) => {
    if (colleagues.length > 0) task.ledger.behind = [...new Set([...(task.ledger.behind ?? []), ...colleagues])];
    // What was typed stays with the earlier line.
    if (!isHere) delete task.ledger.typedOn;
    task.title = title;
    task.messageId = line.id;
    if (hasSecretField(widget)) task.assigneeId = undefined;
    // The person may have written there, too.
    const known = before === undefined ? task.notes : notesOf(task.widget, before, warningsOf(before, block.id));
    if (notes || isHere) task.notes = mergeEdits(known ?? '', notes, task.notes ?? '');
    task.widget = widget;
    if (at !== undefined) task.at = at ?? undefined;
  });
}

function warningsOf(lineText: string, blockId: string | undefined): readonly BlockWarning[] {
  return uiBlocksOf(lineText).find(({ block }) => block.id === blockId)?.warnings ?? [];
}

/** Asked in other words, or another question under an id that was used before: who reads it can tell. */
function tellReplaced({ chats }: Services, { conversationId }: Message, { title }: Task): void {
  const text = `This took the place of ${quoted(title, 80)}, which waits for no answer any more.`;
  chats.status(conversationId, { type: 'note', text });
}

function ingestApps(services: Services, line: Message, known: readonly number[] = []): TaskView[] {
  if (line.authorKind !== 'agent' || line.meta.via === 'bridge') return [];
  return appTodoBlocks(line.body).flatMap(({ index, attrs }) => {
    if (known.includes(index)) return [];
    const create = () =>
      services.tasks.create(
        {
          ...todoOfLine(services, line, makeAppAnchor(line.id, index, attrs)),
          title: attrs.title?.trim() || 'Mini-app',
        },
        { clientId: blockClientId(line.id, index), anchor: line, runtimeWidget: true },
      );
    return (
      guarded(services.log, 'mini-app to-do failed', () => services.db.tx(create), { messageId: line.id, index }) ?? []
    );
  });
}

function todoOfLine(services: Services, line: Message, widget: JsonObject) {
  const asked = askedPerson(services, line, widget);
  return {
    conversationId: line.conversationId,
    assigneeKind: 'human' as const,
    assigneeId: asked === humanId ? undefined : asked,
    widget,
    createdBy: line.authorId,
    // The turn that wrote it may be over.
    behind: speakersOf(services, '', [line]).colleagues,
    parentId: openQuestOfLine(services, line),
  };
}

function openQuestOfLine({ tasks: { repo } }: Services, { taskId }: Message): string | undefined {
  const task = taskId ? repo.get(taskId) : undefined;
  const quest = task?.parentId ? repo.get(task.parentId) : task;
  return quest && !quest.parentId && !isClosedStatus(quest.status) ? quest.id : undefined;
}

/** Who has it on their list may never see its line, where the same stands below the block. */
function notesOf({ why }: JsonObject = {}, lineText: string, warnings: readonly BlockWarning[]): string {
  const notes = joined('\n\n', [trimmed(why), leftOutText(warnings), textWithoutBlocks(lineText).trim()]);
  return textPortion(
    notes,
    maxNotesChars,
    (left) => `${countOf(left, 'more character')} in the message that asks this`,
  );
}
