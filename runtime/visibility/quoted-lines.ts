import { quoteHiddenText } from '../../common/chats/line-rules.ts';
import { humanId, isPersonId } from '../../common/ids.ts';
import { isPlainObject } from '../../common/json.ts';
import type { Task } from '../../common/records/task.ts';
import type { TrackedValues } from '../../common/records/task-ledger.ts';
import type { Services } from '../services.ts';
import { colleagueChatAccess, readsTime } from './chat-access.ts';

const quotation = /^(?:.+ wrote:\n)?(?:>.*(?:\n|$))+/gm;

type Needs = Pick<Services, 'db' | 'chats'>;

export function couldSeeQuote(services: Pick<Services, 'db'>, personIds: readonly string[], quote: unknown): boolean {
  const { conversationId, at } = isPlainObject(quote) ? quote : { conversationId: undefined, at: undefined };
  return personIds.every((personId) => {
    if (personId === humanId) return true;
    const access =
      typeof conversationId === 'string' ? colleagueChatAccess(services.db, personId, conversationId) : undefined;
    return access !== undefined && typeof at === 'number' && readsTime(access, at);
  });
}

/** The same task where they could read the line, or it quotes none. */
export function withoutQuote<Shown extends Task>(services: Needs, task: Shown, readers: readonly string[]): Shown {
  const { notes, ledger } = task;
  const { quoted, changes } = ledger;
  const people = readers.filter(isPersonId);
  if (!quoted || people.length === 0) return task;
  const line = services.chats.message(quoted.lineId);
  if (line && couldSeeQuote(services, people, { conversationId: line.conversationId, at: line.createdAt })) return task;
  const words = new Set(quoted.text.split('\n').filter((text) => /^>\s*\S/.test(text)));
  const isTheirs = (block: string) => block.split('\n').some((text) => words.has(text));
  const hide = (text: string) =>
    text.replace(quotation, (block) => (isTheirs(block) ? `${quoteHiddenText}\n` : block)).trimEnd();
  const inChange = (values: TrackedValues) => (values.notes ? { ...values, notes: hide(values.notes) } : values);
  // An undo would bring them back.
  const without = changes?.map((one) => ({ ...one, before: inChange(one.before), after: inChange(one.after) }));
  return { ...task, notes: hide(notes), ledger: { ...ledger, changes: without } };
}
