import type { Method } from './methods.ts';

/**
 * What people write for others: agents, colleagues, or themselves on their other devices. Of what has ended for them the
 * runtime refuses these, and the page offers none.
 */
export const writtenMethods: ReadonlySet<string> = new Set<Method>([
  'messages.send',
  'messages.edit',
  'messages.delete',
  'messages.retry',
  'messages.schedule',
  'chats.create',
  'chats.update',
  'chats.members',
  'chats.archive',
  'chats.unarchive',
  'notes.save',
  'tasks.create',
  'tasks.update',
  'tasks.finish',
  'tasks.give',
  'tasks.addLine',
  'tasks.delete',
  'tasks.answerCard',
  'tasks.laterCard',
  'tasks.handOverItem',
  'tasks.runAgain',
  'tasks.undo',
  'todos.decline',
  'todos.remove',
  'todos.snooze',
  'todos.changeWidget',
  'todos.stopRepeating',
  'agents.create',
  'agents.update',
  'agents.archive',
  'agents.restore',
  'agents.setText',

  'spaces.save',
  'spaces.archive',
  'schedules.update',
  'schedules.delete',
  'people.save',
  'blocks.answer',
]);
