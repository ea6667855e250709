import type { AskedMethod } from '../../common/methods/changing-methods.ts';
import type { CallerScope } from '../../common/rpc.ts';
import type { Services } from '../services.ts';
import { refuseFlood } from './bring-limit.ts';

/**
 * Whether a colleague's call changes what others have: each leaves a line in a chat, and may set an agent to work. What a call
 * makes new is counted where that is made, and what a mini-app sends by its own rate.
 */
const changes: Record<AskedMethod | 'messages.edit' | 'todos.decline', boolean> = {
  'chats.members': true,
  'chats.thread': false,
  'messages.delete': true,
  'messages.edit': true,
  'notes.get': false,
  // It saves itself while they write, and leaves no line.
  'notes.save': false,
  'blocks.event': false,
  'tasks.addLine': false,
  'tasks.update': true,
  'tasks.give': true,
  'tasks.undo': true,
  'tasks.finish': true,
  'todos.decline': true,
};

/** Before anything is done: half a change would be worse than none. */
export function refuseManyChanges(
  services: Pick<Services, 'kv' | 'clock' | 'pcs'>,
  scope: CallerScope,
  method: string,
): void {
  if (scope.kind === 'person' && Object.hasOwn(changes, method) && changes[method as keyof typeof changes])
    refuseFlood(services, scope.personId, 'changes');
}
