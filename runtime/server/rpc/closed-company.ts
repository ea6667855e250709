import { OstrelError } from '../../../common/errors.ts';
import type { Method } from '../../../common/methods/methods.ts';
import type { Services } from '../../services.ts';

/** What people write for others: agents, colleagues, or themselves on their other devices. */
const written: ReadonlySet<string> = new Set<Method>([
  ...(['messages.send', 'messages.edit', 'messages.delete', 'messages.retry', 'messages.schedule'] as const),
  ...(['chats.create', 'chats.update', 'chats.members', 'chats.archive', 'chats.unarchive', 'notes.save'] as const),
  ...(['tasks.create', 'tasks.update', 'tasks.finish', 'tasks.give', 'tasks.addLine', 'tasks.delete'] as const),
  ...(['tasks.answerCard', 'tasks.laterCard', 'tasks.handOverItem', 'tasks.runAgain', 'tasks.undo'] as const),
  ...(['todos.decline', 'todos.remove', 'todos.snooze', 'todos.changeWidget', 'todos.stopRepeating'] as const),
  ...(['agents.create', 'agents.update', 'agents.archive', 'agents.restore', 'agents.setText'] as const),
  ...([
    'spaces.save',
    'spaces.archive',
    'schedules.update',
    'schedules.delete',
    'people.save',
    'blocks.answer',
  ] as const),
]);

/** On a PC that was removed from the company, it would look done and reach nobody. */
export function refuseInClosedCompany({ workStop }: Pick<Services, 'workStop'>, method: string): void {
  if (!written.has(method) || !workStop.isRemoved) return;
  const text =
    'This PC was removed from the company, so nobody would get what you write here. You can still read and export everything.';
  throw new OstrelError('conflict', text, { details: { method } });
}
