import type { Conversation } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { inTurns } from '../../../machine/in-turns.ts';
import type { Services } from '../../services.ts';
import { JournalWords } from '../../storage/runs/journal-words.ts';
import { forgettingNamespace } from '../../storage/word-copies.ts';
import { removeLastTurnFiles } from '../../turns/end/last-turn-files.ts';

const tellingChars = 40;

interface Gone {
  line?: Message;
  actor?: string;
  chat?: Conversation;
  /** To whom the chat's lines were quoted. */
  readers?: string[];
}

/**
 * Takes a deleted line out of all that models read: the agents' contexts, their companions and their last turns' files.
 * Called in the transaction that deletes it.
 */
export function forgetLineWords(services: Services, line: Message, actor: string): void {
  // Nobody else reads a line that is still being written.
  if (line.state === 'streaming' || !(line.body.trim() || line.attachments.length > 0)) return;
  forgetAfterCommit(services, line.id, { line, actor });
}

/** Called in the transaction that deletes the chat. */
export function forgetChatWords(services: Services, chat: Conversation): void {
  forgetAfterCommit(services, chat.id, { chat, readers: services.ledger.readersOf(chat) });
}

/** At a start: a kill may have cut it off. */
export function finishForgetting(services: Services): void {
  for (const { key, value } of services.kv.list<Gone>(forgettingNamespace)) void forget(services, key, value ?? {});
}

function forgetAfterCommit(services: Services, id: string, gone: Gone): void {
  const { db, kv, clock } = services;
  kv.set(forgettingNamespace, id, gone, clock.now());
  db.afterCommit(() => void forget(services, id, gone));
}

async function forget(services: Services, id: string, { line, actor = '', chat, readers = [] }: Gone): Promise<void> {
  const { db, kv, ledger } = services;
  const beside: Promise<void>[] = [];
  if (line) {
    ledger.forgetLine(line, actor);
    const start = firstChars(firstLine(line.body.trim()), tellingChars);
    const isCopy = (text: string) => start !== '' && text.includes(start);
    beside.push(forgetBeside(services, isCopy, { mayBeQuoted: line.editedAt !== undefined }));
  }
  if (chat) {
    ledger.forgetChat(chat, readers);
    beside.push(forgetBeside(services, (text) => text.includes(`[${chat.id} `), { mayBeQuoted: true }));
  }
  await Promise.all([...beside, ledger.forgotten()]);
  if (!db.isOpen) return;
  // A turn that the deletion stopped still writes down how far it came.
  if (chat && new JournalWords(db).isAtWork(chat.id)) {
    await runEnd(services);
    return forget(services, id, { chat, readers });
  }
  kv.delete(forgettingNamespace, id);
}

function runEnd({ bus }: Services): Promise<void> {
  return new Promise((resolve) => {
    const stop = bus.on('run.upserted', ({ endedAt }) => {
      if (endedAt === undefined) return;
      stop();
      resolve();
    });
  });
}

/** `mayBeQuoted`: in words that nobody knows any more. The last turns' files then all go; the next turns write new ones. */
function forgetBeside(services: Services, isCopy: (text: string) => boolean, { mayBeQuoted = false }): Promise<void> {
  services.subconscious.forget(isCopy);
  return inTurns(removeLastTurnFiles(services, (text) => mayBeQuoted || isCopy(text)));
}
