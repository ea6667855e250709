import type { SharedPath } from '../records/shared-columns.ts';
import type { ChangingMethod, Method } from './methods.ts';

/** What is said of a call that changes something, in the order of the columns below. */
type Row = readonly [onMembersPc: Fate, whose: 'others' | 'here', lostAnswer: LostAnswer];

/**
 * A record of the company is only a view on a member's PC. What becomes of a call about one there:
 * - "own": it changes what is the member's alone, and stays on their PCs.
 * - "along": it is done there, also without a link, and goes to the company with the record.
 * - "held": the same for a task that the member holds; of any other it is asked.
 * - "asked": the company's PC does it as that member, and it counts once it is done there.
 * - "never": the company alone does that, so no page offers it.
 */
type Fate = 'own' | 'along' | 'held' | 'asked' | 'never';

/**
 * What the page does when the answer to a press was lost:
 * - "once": the call makes something new each time. The page names the press with an id (`RpcRequest.once`), so that it makes
 *   nothing twice when it is repeated.
 * - "secret": the same for what carries a secret: the page notes such a press in its memory alone.
 * - "again": it sends the call again by itself: the answer to a question, which has only one, and a stop, which nobody may
 *   find undone.
 * - "fails": it says so.
 */
export type LostAnswer = 'once' | 'secret' | 'again' | 'fails';

/**
 * What changes something, or is not there for a member. "others" marks what people write for others: agents, colleagues, or
 * themselves on their other devices. Of what has ended for them the runtime refuses these, and the page offers none. For the
 * rest nobody else waits, so a PC that is out of the company does them, too.
 */
const changing = {
  'chats.create': ['along', 'others', 'once'],
  'chats.direct': ['along', 'here', 'fails'],
  // What of a chat is the member's own stands in `sharedColumns`.
  'chats.update': ['own', 'others', 'fails'],
  'chats.members': ['asked', 'others', 'fails'],
  'chats.archive': ['own', 'others', 'fails'],
  'chats.unarchive': ['own', 'others', 'fails'],
  'chats.delete': ['never', 'here', 'fails'],
  'chats.markRead': ['own', 'here', 'fails'],
  'chats.export': ['own', 'here', 'once'],
  'messages.send': ['along', 'others', 'fails'],
  'messages.edit': ['along', 'others', 'fails'],
  'messages.delete': ['asked', 'others', 'fails'],
  // Its handler also asks the company, for those that work there.
  'messages.stop': ['along', 'here', 'again'],
  'messages.retry': ['along', 'others', 'fails'],
  'messages.schedule': ['own', 'others', 'once'],
  'notes.get': ['asked', 'here', 'fails'],
  'notes.save': ['asked', 'others', 'fails'],
  'references.remember': ['own', 'here', 'fails'],
  'blocks.answer': ['along', 'others', 'again'],
  'blocks.state': ['own', 'here', 'fails'],
  'blocks.event': ['asked', 'here', 'fails'],
  'blocks.file': ['along', 'here', 'fails'],
  'tasks.create': ['along', 'others', 'once'],
  // The company's work, where it is made in one of its chats: those for whom that is do it.
  'tasks.addLine': ['asked', 'others', 'once'],
  'tasks.update': ['held', 'others', 'fails'],
  'tasks.give': ['asked', 'others', 'fails'],
  'tasks.undo': ['held', 'others', 'fails'],
  'tasks.finish': ['held', 'others', 'again'],
  'tasks.answerCard': ['along', 'others', 'once'],
  'tasks.laterCard': ['along', 'others', 'fails'],
  'tasks.handOverItem': ['never', 'others', 'once'],
  'tasks.runAgain': ['never', 'others', 'once'],
  'tasks.delete': ['never', 'others', 'fails'],
  'todos.changeWidget': ['never', 'others', 'fails'],
  'todos.snooze': ['along', 'others', 'fails'],
  // Words that are written on that PC are taken for answers there.
  'todos.typed': ['own', 'here', 'fails'],
  'todos.stopRepeating': ['never', 'others', 'fails'],
  'todos.decline': ['along', 'others', 'fails'],
  'todos.remove': ['never', 'others', 'fails'],
  'schedules.update': ['own', 'others', 'fails'],
  'schedules.delete': ['own', 'others', 'fails'],
  'spaces.save': ['own', 'others', 'once'],
  'spaces.archive': ['own', 'others', 'fails'],
  'agents.create': ['own', 'others', 'once'],
  'agents.update': ['never', 'others', 'fails'],
  'agents.newPortrait': ['never', 'here', 'once'],
  'agents.archive': ['never', 'others', 'fails'],
  'agents.restore': ['never', 'others', 'fails'],
  // One of the company's stops as by messages.stop.
  'runs.cancel': ['own', 'here', 'again'],
  // Its texts, instructions and memory are not there, or only so that it can work there.
  'agents.export': ['never', 'here', 'fails'],
  'agents.core': ['never', 'here', 'fails'],
  'agents.prompt': ['never', 'here', 'fails'],
  'agents.setText': ['never', 'others', 'fails'],
  'agents.setHuman': ['never', 'here', 'fails'],
  'agents.setHome': ['never', 'here', 'fails'],
  'models.setPolicy': ['never', 'here', 'fails'],
  // What is shared of such a browser opens from where it was shared.
  'browser.list': ['never', 'here', 'fails'],
  // What it stores stays in the member's own vault, and the agents of the chat would get a line without it.
  'secrets.capture': ['never', 'here', 'fails'],
  // The company would hear nothing of whoever writes through them.
  'chats.connectExternal': ['never', 'here', 'fails'],
  'bridges.connectTelegram': ['never', 'here', 'fails'],
  'bridges.list': ['never', 'here', 'fails'],
  'bridges.disconnect': ['own', 'here', 'fails'],
  'bridges.linkOwner': ['own', 'here', 'fails'],
  'bridges.unlinkOwner': ['own', 'here', 'fails'],
  'people.save': ['never', 'others', 'once'],
  'people.revoke': ['never', 'here', 'fails'],
  'people.remove': ['never', 'here', 'fails'],
  'people.removeDevice': ['never', 'here', 'fails'],
  'people.settlePile': ['never', 'here', 'fails'],
  'people.audit': ['never', 'here', 'fails'],
  'people.chats': ['never', 'here', 'fails'],
  'devices.rename': ['never', 'here', 'fails'],
  'devices.revoke': ['never', 'here', 'fails'],
  'devices.commOnly': ['never', 'here', 'fails'],
  'devices.filesMade': ['never', 'here', 'fails'],
  'devices.copyFiles': ['never', 'here', 'fails'],
  'devices.claim': ['own', 'here', 'fails'],
  'devices.believe': ['own', 'here', 'fails'],
  'devices.bye': ['own', 'here', 'fails'],
  'devices.leave': ['own', 'here', 'fails'],
  'devices.wake': ['own', 'here', 'fails'],
  'accounts.add': ['own', 'here', 'secret'],
  'accounts.useReset': ['own', 'here', 'once'],
  'calendar.add': ['own', 'here', 'once'],
  'secrets.save': ['own', 'here', 'secret'],
  'secrets.saveGroup': ['own', 'here', 'secret'],
  'secrets.import': ['own', 'here', 'secret'],
  'secrets.export': ['own', 'here', 'once'],
  'work.stop': ['own', 'here', 'again'],
  'calendar.addIcs': ['own', 'here', 'secret'],
  'companies.open': ['own', 'here', 'once'],
  'companies.import': ['own', 'here', 'once'],
  'companies.export': ['own', 'here', 'once'],
  'companies.tool': ['own', 'here', 'fails'],
  'system.backup': ['own', 'here', 'fails'],
  'files.save': ['own', 'here', 'once'],
  'feedback.setup': ['own', 'here', 'fails'],
  // A repeated step would do more than the person meant, and nothing there may wait for an answer.
  'browser.navigate': ['own', 'here', 'fails'],
  'browser.input': ['own', 'here', 'fails'],
  'side.open': ['own', 'here', 'fails'],
  'side.nav': ['own', 'here', 'fails'],
  'side.input': ['own', 'here', 'fails'],
  'pane.open': ['own', 'here', 'fails'],
  'calls.realtimeSend': ['own', 'here', 'fails'],
  'calls.voiceMiss': ['own', 'here', 'fails'],
} as const satisfies Record<ChangingMethod, Row>;

/** The methods with this word in their row. */
export type MethodWith<Word extends Row[number]> = {
  [Name in keyof typeof changing]: Word extends (typeof changing)[Name][number] ? Name : never;
}[keyof typeof changing];

/** What a member's PC asks of the company's. */
export type AskedMethod = MethodWith<'asked'> | MethodWith<'held'> | 'chats.thread' | 'messages.stop';

export const askedMethods = [
  'chats.thread',
  'messages.stop',
  ...Object.entries<Row>(changing).flatMap(([name, [fate]]) => (fate === 'asked' || fate === 'held' ? name : [])),
] as AskedMethod[];

/** Those that a page may offer without a look at the record (`mayCall`): its answer is the same for all. */
export type PlainMethod = Exclude<Method, MethodWith<'never'> | 'chats.update' | 'tasks.update'>;

/** What a control does with a record: the method that it calls, and of a chat or task the column that it changes. */
export type Deed =
  | Exclude<Method, 'chats.update'>
  | `chats.update ${SharedPath<'conversations'>}`
  | `tasks.update ${SharedPath<'tasks'>}`;

/** Nothing for what only reads there. */
export function fateOnMembersPc(method: string): Fate | undefined {
  return rowOf(method)?.[0];
}

export function isWrittenForOthers(method: string): boolean {
  return rowOf(method)?.[1] === 'others';
}

/** Whether each call makes something new. */
export function makesAnew(method: string): boolean {
  return ['once', 'secret'].includes(rowOf(method)?.[2] ?? '');
}

/** Of all methods that don't just fail. */
export const lostAnswers: Partial<Record<string, LostAnswer>> = Object.fromEntries(
  Object.entries(changing).flatMap(([method, [, , lost]]) => (lost === 'fails' ? [] : [[method, lost]])),
);

function rowOf(method: string): Row | undefined {
  return (changing as Readonly<Record<string, Row>>)[method];
}
