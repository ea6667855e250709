import { humanId } from '../../../../common/ids.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import type { TaskChange, TrackedValues } from '../../../../common/records/task-ledger.ts';
import { canUndo, changeToUndo } from '../../../../common/tasks/changes.ts';
import { isOpenTask, isPaused } from '../../../../common/tasks/task-state.ts';
import { type RepeatPreset, repeatPresets, simplePreset, todoRepeats } from '../../../../common/tasks/todo-repeat.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { openFollowingMenu } from '../../controls/menus/open-following-menu.ts';
import { shortTime } from '../../controls/time-texts.ts';
import { press } from '../../conversation/outbox/press.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { offer, type RecordItem, type RecordMenu } from '../../data/may-change.ts';
import { taskNames } from '../../data/namesakes.ts';
import { authorName } from '../../data/organisation.ts';
import { seesAsColleague } from '../../data/owned.ts';
import { settingsValue } from '../../data/settings.ts';
import { snoozePresets } from '../../data/tasks/snooze.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { openTask } from '../open-task.ts';
import { changeItems } from '../task-fields.tsx';
import { isPersonTask } from '../task-rules.ts';
import {
  closeTask,
  deleteTask,
  finishTodo,
  removeTodo,
  sendToTeam,
  takeTask,
  undoTask,
  updateTask,
} from './change-task.ts';
import { assignTargets, givePeople, giveTargets } from './give-targets.ts';
import {
  decliningId,
  hasDoneAction,
  isFixedInForm,
  manualDoneAnswer,
  offerChange,
  todoActionsFor,
} from './todo-rules.ts';

const showAsChoices = {
  confirm: 'Confirm',
  checklist: 'Checklist',
  timer: 'Reminder',
  record: 'Recording',
  upload: 'Upload',
  choice: 'Choice',
  form: 'Text',
  review: 'Review',
};
const partOfShown = 8;

export function taskMenu(task: Task): RecordMenu {
  return isPersonTask(task) && task.kind !== 'quest' ? todoMenu(task) : taskActionsMenu(task);
}

function taskActionsMenu(task: Task): RecordMenu {
  const open = isOpenTask(task);
  const reopen = (failureTitle: string) => () => updateTask(task, { status: 'open' }, failureTitle);
  return [
    sectionOf([openInChatItem(task), ...itemsOfAll(task)]),
    ...giveTargets(task),
    sectionOf([
      isPaused(task) && offerChange(task, 'tasks.update', { label: 'Resume', onSelect: reopen('Could not resume') }),
      hasDoneAction(task) && offer(task, 'tasks.finish', { label: 'Done', onSelect: () => closeTask(task, 'done') }),
      !open && offerChange(task, 'tasks.update', { label: 'Reopen', onSelect: reopen('Could not reopen') }),
      open && offerChange(task, 'tasks.finish', { label: 'Drop', onSelect: () => closeTask(task, 'dropped') }),
      offer(task, 'tasks.delete', { label: 'Delete', danger: true, onSelect: () => deleteTask(task) }),
    ]),
  ];
}

function todoMenu(task: Task): RecordMenu {
  const can = todoActionsFor(task);
  const mayReshape = can.snooze && !isFixedInForm(task);
  const decline = () => {
    decliningId.value = task.id;
    openTask(task.id);
  };
  return [
    { title: 'Later', ...sectionOf(can.snooze ? laterItems(task) : []) },
    { title: 'Repeat', folded: true, ...sectionOf(mayReshape ? repeatItems(task) : []) },
    { title: 'Show as', folded: true, ...sectionOf(mayReshape ? showAsItems(task) : []) },
    { title: 'Make it a part of', folded: true, ...sectionOf(can.move ? partOfOptions(task) : []) },
    ...(can.sendToTeam ? [givePeople(task)] : []),
    sectionOf([
      can.decline && offer(task, 'todos.decline', { label: "Can't do…", onSelect: decline }),
      // Without anybody to take it, it would come back at once.
      can.sendToTeam &&
        assignTargets(task).agents.length > 0 &&
        offer(task, 'tasks.give', { label: 'Send to team', onSelect: () => sendToTeam(task) }),
      can.mark &&
        !seesAsColleague(task) &&
        offer(task, 'tasks.update private', {
          label: 'Only me',
          description: 'I do this one; the AI keeps it in view',
          checked: task.private === true,
          onSelect: () => updateTask(task, { private: !task.private }, 'Could not change it'),
        }),
      ...itemsOfAll(task),
      openInChatItem(task),
    ]),
    sectionOf([
      can.markDone &&
        offer(task, 'tasks.finish', { label: 'Done', onSelect: () => finishTodo(task, manualDoneAnswer) }),
      can.remove && offer(task, 'todos.remove', { label: 'Remove', danger: true, onSelect: () => removeTodo(task) }),
    ]),
  ];
}

/** What the menu of every task has, a to-do's and any other's. */
function itemsOfAll(task: Task): (RecordItem | false)[] {
  return [...changeItems(task), undoItem(task)];
}

function laterItems(task: Task) {
  const { id } = task;
  const presets = () => snoozePresets(Date.now(), settingsValue.value?.day.workStart);
  return presets().map(({ label }, place) =>
    offer(task, 'todos.snooze', {
      label,
      onSelect: () =>
        takeTask(
          press(
            { method: 'todos.snooze', params: { id, until: presets()[place]?.until } },
            { task, title: task.title },
          ),
          "Couldn't move it",
          `Later: ${label}`,
        ),
    }),
  );
}

function repeatItems(task: Task) {
  const { id, widget } = task;
  const repeats = widget?.type === 'timer' ? widget.repeat : undefined;
  const current = simplePreset(repeats);
  const makeRepeat = (repeat: RepeatPreset) =>
    takeTask(rpc.call('todos.changeWidget', { id, type: 'timer', repeat }), 'Could not make it repeat');
  const stopRepeating = () => takeTask(rpc.call('todos.stopRepeating', { id }), 'Could not stop it');
  return [
    ...repeatPresets.map((preset) =>
      offer(task, 'todos.changeWidget', {
        label: todoRepeats[preset].name,
        checked: preset === current,
        onSelect: () => preset !== current && makeRepeat(preset),
      }),
    ),
    Boolean(repeats) && offer(task, 'todos.stopRepeating', { label: 'Stop repeating', onSelect: stopRepeating }),
  ];
}

function showAsItems(task: Task) {
  const { id, widget } = task;
  return Object.entries(showAsChoices).map(([type, label]) =>
    offer(task, 'todos.changeWidget', {
      label,
      checked: type === widget?.type,
      onSelect: () =>
        type !== widget?.type && takeTask(rpc.call('todos.changeWidget', { id, type }), 'Could not switch it'),
    }),
  );
}

/** The open quests, those that changed last first. */
function partOfOptions(task: Task) {
  const moveTo = (parentId: string | null, label: string) =>
    offer(task, 'tasks.update parent_id', {
      label,
      onSelect: () => updateTask(task, { parentId }, 'Could not move it'),
    });
  const quests = taskRecords.list
    .peek()
    .filter((quest) => quest.kind === 'quest' && isOpenTask(quest) && quest.id !== task.parentId)
    .filter(({ ofCompany }) => ofCompany === task.ofCompany)
    .sort((a, b) => b.updatedAt - a.updatedAt);
  const items = [...taskNames(quests)].map(([id, name]) => moveTo(id, name));
  const rest = items.splice(partOfShown);
  const showRest = () => openFollowingMenu([{ title: 'Make it a part of', ...sectionOf(rest) }]);
  const out = `Out of ${taskRecords.peek(task.parentId ?? '')?.title ?? 'its task'}`;
  return [
    ...items,
    rest.length > 0 && offer(task, 'tasks.update parent_id', { label: 'Another task…', onSelect: showRest }),
    task.parentId !== undefined && moveTo(null, out),
  ];
}

/** Colleagues take back only what they did. */
function undoItem(task: Task): RecordItem | false {
  const by = seesAsColleague(task) ? humanId : undefined;
  const change = changeToUndo(task, Date.now(), { by });
  return (
    canUndo(task, Date.now(), by) &&
    offerChange(task, 'tasks.undo', {
      label: isRequest(task) ? 'Take the permission back' : 'Undo last change',
      description: isRequest(task)
        ? 'Agents ask again, unless another yes allows it. What was done by it stays.'
        : change && changeText(change),
      onSelect: () => undoTask(task, by),
    })
  );
}

/** What a change was about; nothing for what goes along with something else. */
const changed = {
  title: 'name',
  notes: 'notes',
  status: 'state',
  at: 'time',
  minutes: 'length',
  priority: 'importance',
  private: '“Only me”',
  assigneeKind: 'who has it',
  assigneeId: 'who has it',
  parentId: 'what it is a part of',
  kind: 'kind',
  dependsOn: 'what it waits for',
  waitingOn: 'what it waits for',
  doneWhen: 'when it is done',
  widget: 'how it is answered',
  plan: 'steps',
  checklist: 'checklist',
  result: undefined,
  completedAt: undefined,
  doneCount: undefined,
  typed: undefined,
  notedBy: undefined,
  givers: undefined,
  assignedBy: undefined,
} satisfies Record<keyof TrackedValues, string | undefined>;

/** "Time, name · Ben · 10:31" */
function changeText({ after, by, at }: TaskChange): string {
  // A new name goes into the question, too.
  const names = Object.keys(after).filter((name) => name !== 'widget' || !('title' in after));
  const about = new Set(Object.entries(changed).flatMap(([name, words]) => (names.includes(name) && words) || []));
  return presentTexts([capitalized([...about].join(', ')), authorName(by), shortTime(at)]).join(' · ');
}

function openInChatItem(task: Task): RecordItem | false {
  const { conversationId = '', messageId } = task;
  const open = () => (messageId ? showMessage(conversationId, messageId) : goTo.chat(conversationId));
  return chatsById.has(conversationId) && offer(task, 'reads', { label: 'Open in chat', onSelect: open });
}
