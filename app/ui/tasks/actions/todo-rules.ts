import { signal } from '@preact/signals';
import { humanId, systemId } from '../../../../common/ids.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asText, isPlainObject } from '../../../../common/json.ts';
import type { Deed } from '../../../../common/methods/changing-methods.ts';
import type { Task } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import type { MenuItem } from '../../controls/menus/menu-sections.ts';
import { mayCall, offer, type RecordItem } from '../../data/may-change.ts';
import { seesAsColleague } from '../../data/owned.ts';
import { isPersonTask } from '../task-rules.ts';

/** The to-do whose decline form is open. */
export const decliningId = signal<string | undefined>(undefined);

export const manualDoneAnswer = { done: true, manual: true, note: 'Marked done by hand (not finished in the app)' };

export function todoActionsFor(task: Task) {
  const forHuman = task.assigneeKind === 'human';
  const open = forHuman && isOpenTask(task);
  const selfMade = task.createdBy === humanId;
  const type = task.widget?.type;
  const loose = !task.parentId && task.status !== 'waiting' && type !== 'app' && type !== 'timer';
  return {
    decline: open && !selfMade,
    remove: forHuman && selfMade,
    markDone: open && type === 'app',
    snooze: open,
    sendToTeam: open && selfMade && loose,
    mark: open && isPersonTask(task),
    move: open,
  };
}

/** How one tap finishes a to-do; nothing when it needs input. */
export function directAnswer(task: Task): { answer?: JsonObject } | undefined {
  const { widget } = task;
  if (task.assigneeKind !== 'human' || !isOpenTask(task)) return undefined;
  if (!widget) return {};
  if (widget.type === 'confirm') return { answer: { done: true } };
  if (widget.type === 'timer') return { answer: { event: 'done' } };
  if (widget.type !== 'checklist') return undefined;
  const items = Array.isArray(widget.items) ? widget.items : [];
  return { answer: { checked: items.map((item) => asText(isPlainObject(item) ? item.text : item)), open: [] } };
}

/** The runtime's own requests must keep the form in which it reads their answers. */
export function isFixedInForm({ widget, createdBy }: Task): boolean {
  return widget?.type === 'app' || createdBy === systemId;
}

/** A colleague may change only what is theirs, or what they made or gave. */
export function mayChange(task: Task, deed: Deed = 'tasks.update'): boolean {
  return (
    mayCall(task, deed) &&
    (!seesAsColleague(task) || isPersonTask(task) || [task.createdBy, task.assignedBy].includes(humanId))
  );
}

export function offerChange(task: Task, deed: Deed, item: MenuItem): RecordItem | false {
  return mayChange(task, deed) && offer(task, deed, item);
}

export function hasDoneAction(task: Task): boolean {
  const oneTap = task.kind === 'quest' || (isPersonTask(task) && !task.widget);
  return isOpenTask(task) && oneTap && mayChange(task, 'tasks.finish');
}
