import { systemId } from '../../../common/ids.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

const warning = 'The free voice is not running for this call, so these notes only stand here. ';

/** What was meant for a free voice that does not run stands in the chat, the newest of each key. */
export class UnreadNotes {
  readonly #lines = new Map<string, string>();
  /** The line that carries the warning. */
  #warned?: string;

  constructor(
    private readonly services: Pick<Services, 'chats' | 'log'>,
    private readonly chatId: string,
  ) {}

  post(text: string, key?: string): void {
    const { chats, log } = this.services;
    const { chatId } = this;
    guarded(
      log,
      'call voice note not stored',
      () => {
        const earlier = key === undefined ? undefined : this.#lines.get(key);
        if (earlier && chats.message(earlier)) chats.removeMessage(earlier, systemId);
        const warns = !this.#warned || this.#warned === earlier;
        const body = warns ? warning + text : text;
        const { id } = chats.send({ conversationId: chatId, authorId: systemId, body, silent: true, deliver: false });
        if (warns) this.#warned = id;
        if (key !== undefined) this.#lines.set(key, id);
      },
      { conversationId: chatId },
    );
  }
}
