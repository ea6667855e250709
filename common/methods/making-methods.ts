import type { Method } from './methods.ts';

/**
 * Calls that make something new each time. The page names each press with an id (`RpcRequest.once`), so that a press
 * whose answer was lost makes nothing twice when it is repeated.
 */
export const makingMethods: ReadonlySet<string> = new Set<Method>([
  'agents.create',
  'agents.newPortrait',
  'calendar.add',
  'chats.create',
  'messages.schedule',
  'people.save',
  'spaces.save',
  'tasks.addLine',
  'tasks.answerCard',
  'tasks.create',
  'tasks.handOverItem',
  'tasks.runAgain',
]);

/** The same for what carries a secret: the page notes such a press in its memory alone. */
export const secretMakingMethods: ReadonlySet<string> = new Set<Method>([
  'accounts.add',
  'secrets.save',
  'secrets.saveGroup',
]);

/**
 * Calls that the page sends again when their answer was lost: the answer to a question, which has only one, and a stop,
 * which nobody may find undone.
 */
export const repeatedMethods: ReadonlySet<string> = new Set<Method>([
  'blocks.answer',
  'messages.stop',
  'runs.cancel',
  'tasks.finish',
  'work.stop',
]);
