import type { orgMethods } from './agents.ts';
import type { blockMethods } from './blocks.ts';
import type { chatMethods } from './chats.ts';
import type { messageMethods } from './messages.ts';
import type { noteMethods } from './notes.ts';
import type { portabilityMethods } from './portability.ts';
import type { taskMethods } from './tasks.ts';
import type { todoMethods } from './todos.ts';

/**
 * A record of the company is only a view on a member's PC. What becomes of a call about one there:
 * - "reads": it changes nothing, or nothing of the company's.
 * - "own": it changes what is the member's alone, and stays on their PCs.
 * - "along": it is done there, also without a link, and goes to the company with the record.
 * - "held": the same for a task that the member holds; of any other it is asked.
 * - "asked": the company's PC does it as that member, and it counts once it is done there.
 * - "never": the company alone does that, so no page offers it.
 */
type Fate = 'reads' | 'own' | 'along' | 'held' | 'asked' | 'never';

type Families = typeof chatMethods &
  typeof messageMethods &
  typeof noteMethods &
  typeof blockMethods &
  typeof taskMethods &
  typeof todoMethods &
  typeof orgMethods &
  Pick<typeof portabilityMethods, 'agents.export'>;

export const onMembersPc = {
  'chats.list': 'reads',
  'chats.get': 'reads',
  'chats.create': 'along',
  'chats.direct': 'along',
  // What of a chat is the member's own stands in `sharedColumns`.
  'chats.update': 'own',
  // The company's PC makes a room that is not there yet.
  'chats.thread': 'reads',
  'chats.threadNews': 'reads',
  'chats.members': 'asked',
  'chats.archive': 'own',
  'chats.unarchive': 'own',
  'chats.delete': 'never',
  'chats.markRead': 'own',
  'chats.search': 'reads',
  'chats.export': 'reads',
  'sync.receipts': 'reads',
  'messages.list': 'reads',
  'messages.send': 'along',
  'messages.edit': 'along',
  'messages.delete': 'asked',
  'messages.stop': 'along',
  'messages.retry': 'along',
  'messages.schedule': 'own',
  'notes.get': 'asked',
  'notes.meta': 'reads',
  'notes.save': 'asked',
  'references.remember': 'own',
  'privacy.purgeProviderHistory': 'own',
  'blocks.answer': 'along',
  'blocks.state': 'own',
  'blocks.appHtml': 'reads',
  'blocks.sandboxUrl': 'reads',
  'blocks.sandboxDoc': 'reads',
  'blocks.event': 'asked',
  'blocks.file': 'along',
  'tasks.list': 'reads',
  'tasks.get': 'reads',
  'tasks.create': 'along',
  'tasks.addLine': 'along',
  'tasks.update': 'held',
  'tasks.give': 'asked',
  'tasks.undo': 'held',
  'tasks.finish': 'held',
  'tasks.answerCard': 'along',
  'tasks.laterCard': 'along',
  'tasks.handOverItem': 'never',
  'tasks.runAgain': 'never',
  'tasks.delete': 'never',
  'todos.list': 'reads',
  'todos.changeWidget': 'never',
  'todos.snooze': 'along',
  'todos.stopRepeating': 'never',
  'todos.decline': 'along',
  'todos.remove': 'never',
  'spaces.list': 'reads',
  'spaces.save': 'own',
  'spaces.archive': 'own',
  'agents.list': 'reads',
  'agents.get': 'reads',
  'agents.instructions': 'reads',
  'agents.org': 'reads',
  'agents.templates': 'reads',
  'agents.create': 'own',
  'agents.update': 'never',
  'agents.newPortrait': 'never',
  'agents.voices': 'reads',
  'agents.voiceSample': 'reads',
  'agents.archive': 'never',
  'agents.restore': 'never',
  'agents.activity': 'reads',
  'agents.runs': 'reads',
  'agents.log': 'reads',
  'runs.items': 'reads',
  // Of the turns that run here.
  'runs.cancel': 'own',
  // Its instructions and memory are not there.
  'agents.export': 'never',
} as const satisfies Record<keyof Families, Fate>;

type WithFate<Wanted extends Fate> = {
  [Name in keyof typeof onMembersPc]: (typeof onMembersPc)[Name] extends Wanted ? Name : never;
}[keyof typeof onMembersPc];

/** What a member's PC asks of the company's. */
export type AskedMethod = WithFate<'asked' | 'held'> | 'chats.thread';

export function fateOnMembersPc(method: string): Fate | undefined {
  return (onMembersPc as Readonly<Record<string, Fate>>)[method];
}
