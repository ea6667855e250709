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
  'tasks.create',
  'tasks.handOverItem',
  'tasks.runAgain',
]);

/** Answers to a question, which has one: sent again, it counts as given, and another one is refused. */
export const answeringMethods: ReadonlySet<string> = new Set<Method>(['blocks.answer', 'tasks.finish']);
