import { postNote } from '../../org/chats/lines/post-status-line.ts';
import type { Services } from '../../services.ts';
import { chatNotHere } from '../kinds/tables/require-chat.ts';
import type { CompanyRecords } from './company-records.ts';

const told = 'sync.untaken';

/** On a member's PC: a chat that the company does not take up says so, or its lines would wait for an answer for ever. */
export class UntakenChats {
  /** A line may only have come before its chat, so the company gets it a second time first. */
  readonly #failed = new Set<string>();

  constructor(
    private readonly services: Pick<Services, 'clock' | 'log' | 'db' | 'kv' | 'bus' | 'chats' | 'delivery'>,
    private readonly company: CompanyRecords,
  ) {}

  lineFailed(id: string, why?: unknown): void {
    const { chats, kv, clock } = this.services;
    const chatId = chats.message(id)?.conversationId;
    if (!chatId || why !== chatNotHere || kv.has(told, chatId)) return;
    if (!this.#failed.has(id)) {
      this.#failed.add(id);
      return;
    }
    kv.set(told, chatId, true, clock.now());
    postNote(this.services, chatId, this.#reason(chatId));
  }

  #reason(id: string): string {
    // It has removed the to-do, or had it when it made the backup that it put back.
    if (this.company.has({ k: 'tasks', id })) return 'The company no longer has this to-do, so nobody there reads it.';
    if (this.company.has({ k: 'conversations', id }))
      return 'The company no longer has this chat, so nobody there reads it.';
    return 'The company does not take up this chat, so nobody there reads it. Ask its owner whether you may start chats.';
  }
}
