import { OstrelError } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import type { Method } from '../../../common/methods/methods.ts';
import type { Services } from '../../services.ts';
import { isClosedHere } from '../../sync/members/companys-part.ts';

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

/** The parameters in which they name a chat, line, task, agent or person. */
const naming = [
  'id',
  'ids',
  'conversationId',
  'messageId',
  'parentId',
  'agentIds',
  'people',
  'add',
  'to',
  'successorId',
];

/**
 * On a PC that was removed from the company, it would look done and reach nobody. On a member's, only what is the company's
 * is closed.
 */
export function refuseInClosedCompany(services: Services, method: string, params: unknown): void {
  const { workStop } = services;
  if (!written.has(method) || !workStop.isRemoved) return;
  const named = naming.flatMap((name) => asObject(params)[name]);
  if (!workStop.isClosed && !named.some((id) => typeof id === 'string' && isClosedHere(services, id))) return;
  const text =
    'This PC was removed from the company, so nobody would get what you write here. You can still read and export everything.';
  throw new OstrelError('conflict', text, { details: { method } });
}
