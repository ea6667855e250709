import type { Conversation } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import { firstChars, firstLine } from '../../../common/text/cut-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { removeLastTurnFiles } from '../../turns/end/last-turn-files.ts';

const tellingChars = 40;

/** Takes a deleted line out of all that models read: the agents' contexts, their companions and their last turns' files. */
export function forgetLineWords(services: Services, line: Message, actor: string): void {
  // Nobody else reads a line that is still being written.
  if (line.state === 'streaming' || !(line.body.trim() || line.attachments.length > 0)) return;
  services.ledger.forgetLine(line, actor);
  const start = firstChars(firstLine(line.body.trim()), tellingChars);
  forgetBeside(services, (text) => start !== '' && text.includes(start));
}

/** Called in the transaction that deletes the chat. */
export function forgetChatWords(services: Services, chat: Conversation): void {
  services.ledger.forgetChat(chat);
  services.db.afterCommit(() => forgetBeside(services, (text) => text.includes(`[${chat.id} `)));
}

function forgetBeside(services: Services, isCopy: (text: string) => boolean): void {
  services.subconscious.forget(isCopy);
  guarded(services.log, "the last turns' files were not removed", () => removeLastTurnFiles(services, isCopy));
}
