import type { SharedPath } from '../records/shared-columns.ts';
import type { agentFolderMethods } from './agent-folder.ts';
import type { orgMethods } from './agents.ts';
import type { blockMethods } from './blocks.ts';
import type { bridgeMethods } from './bridges.ts';
import type { browserMethods } from './browser.ts';
import type { chatNotesMethods } from './chat-notes.ts';
import type { chatMethods } from './chats.ts';
import type { deviceMethods } from './devices.ts';
import type { externalMethods } from './external.ts';
import type { knowledgeMethods } from './knowledge.ts';
import type { messageMethods } from './messages.ts';
import type { Method } from './methods.ts';
import type { modelMethods } from './models.ts';
import type { peopleMethods } from './people.ts';
import type { portabilityMethods } from './portability.ts';
import type { secretMethods } from './secrets.ts';
import type { taskMethods } from './tasks.ts';
import type { textMethods } from './texts.ts';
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
  typeof chatNotesMethods &
  typeof blockMethods &
  typeof taskMethods &
  typeof todoMethods &
  typeof orgMethods &
  typeof agentFolderMethods &
  typeof externalMethods &
  typeof bridgeMethods &
  typeof peopleMethods &
  typeof deviceMethods &
  Pick<typeof knowledgeMethods, 'references.remember'> &
  Pick<typeof textMethods, 'agents.prompt' | 'agents.setText'> &
  Pick<typeof modelMethods, 'models.setPolicy'> &
  Pick<typeof browserMethods, 'browser.list'> &
  Pick<typeof secretMethods, 'secrets.capture'> &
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
  'blocks.answer': 'along',
  'blocks.state': 'own',
  'blocks.apps': 'reads',
  'blocks.appHtml': 'reads',
  'blocks.sandboxUrl': 'reads',
  'blocks.sandboxDoc': 'reads',
  'blocks.event': 'asked',
  'blocks.file': 'along',
  'tasks.list': 'reads',
  'tasks.get': 'reads',
  'tasks.create': 'along',
  // The company's work, where it is made in one of its chats: those for whom that is do it.
  'tasks.addLine': 'asked',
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
  // Words that are written on that PC are taken for answers there.
  'todos.typed': 'own',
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
  // Its texts, instructions and memory are not there, or only so that it can work there.
  'agents.export': 'never',
  'agents.core': 'never',
  'agents.prompt': 'never',
  'agents.setText': 'never',
  'agents.setHuman': 'never',
  'agents.setHome': 'never',
  'models.setPolicy': 'never',
  // What is shared of such a browser opens from where it was shared.
  'browser.list': 'never',
  // What it stores stays in the member's own vault, and the agents of the chat would get a line without it.
  'secrets.capture': 'never',
  // The company would hear nothing of whoever writes through them.
  'chats.connectExternal': 'never',
  'bridges.connectTelegram': 'never',
  'bridges.list': 'never',
  'bridges.disconnect': 'own',
  'bridges.linkOwner': 'own',
  'bridges.unlinkOwner': 'own',
  'people.list': 'reads',
  'people.save': 'never',
  'people.revoke': 'never',
  'people.remove': 'never',
  'people.removeDevice': 'never',
  'people.piles': 'reads',
  'people.settlePile': 'never',
  'people.audit': 'never',
  'people.chats': 'never',
  'devices.list': 'reads',
  'devices.rename': 'never',
  'devices.revoke': 'never',
  'devices.commOnly': 'never',
  'devices.filesMade': 'never',
  'devices.copyFiles': 'never',
  'devices.claim': 'own',
  'devices.believe': 'own',
  'devices.bye': 'own',
  'devices.leave': 'own',
  'devices.wake': 'own',
} as const satisfies Record<keyof Families, Fate>;

type WithFate<Wanted extends Fate> = {
  [Name in keyof typeof onMembersPc]: (typeof onMembersPc)[Name] extends Wanted ? Name : never;
}[keyof typeof onMembersPc];

/** What a member's PC asks of the company's. */
export type AskedMethod = WithFate<'asked' | 'held'> | 'chats.thread';

/** Those that a page may offer without a look at the record (`mayCall`): its answer is the same for all. */
export type PlainMethod = Exclude<Method, WithFate<'never'> | 'chats.update' | 'tasks.update'>;

/** What a control does with a record: the method that it calls, and of a chat or task the column that it changes. */
export type Deed =
  | Exclude<keyof typeof onMembersPc, 'chats.update'>
  | `chats.update ${SharedPath<'conversations'>}`
  | `tasks.update ${SharedPath<'tasks'>}`;

export function fateOnMembersPc(method: string): Fate | undefined {
  return (onMembersPc as Readonly<Record<string, Fate>>)[method];
}
