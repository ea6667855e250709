import { postNote } from '../../org/chats/lines/notes.ts';
import type { Services } from '../../services.ts';
import type { CompanyRecords } from './company-records.ts';

const told = 'sync.untaken';

/** On a member's PC: a chat that the company does not take up says so, or its lines would wait for an answer for ever. */
export class UntakenChats {
  /** A line may only have come before its chat, so the company gets it a second time first. */
  readonly #failed = new Set<string>();

  constructor(
    private readonly services: Services,
    private readonly company: CompanyRecords,
  ) {}

  lineFailed(id: string): void {
    const { chats, kv, clock } = this.services;
    const chatId = chats.message(id)?.conversationId;
    if (!chatId || this.company.has({ k: 'conversations', id: chatId }) || kv.has(told, chatId)) return;
    if (!this.#failed.has(id)) return void this.#failed.add(id);
    kv.set(told, chatId, true, clock.now());
    postNote(
      this.services,
      chatId,
      'The company does not take up this chat, so nobody there reads it. Ask its owner whether you may start chats.',
    );
  }
}
