import { phoneWindowMs } from '../../../../common/devices/phone-copy.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { Message } from '../../../../common/records/message.ts';
import { linkLost } from '../../foundation/link/rpc-error.ts';
import { brokenOff, pageSize } from '../lines/chat-lines.ts';
import { lineOrder } from '../lines/line.ts';
import type { LocalChatStore } from './local-chat-store.ts';
import { replicaSeq } from './records.ts';

type Asked = Partial<ParamsOf<'messages.list'>> & { conversationId: string };
type AskPc = (params: Asked) => Promise<Message[]>;

/**
 * Pages of a chat's lines: from the replica, and what is older from the PC. All lines bear the replica's numbers; those
 * of the PC are remembered, since a page behind one of its lines can be asked for by them alone.
 */
export class HistoryPages {
  readonly #placeOnPc = new Map<string, Pick<Message, 'id' | 'seq'>>();

  constructor(
    private readonly store: Pick<LocalChatStore, 'linesOf' | 'chat'>,
    private readonly isOnline: () => boolean,
    private readonly now: () => number = Date.now,
  ) {}

  /** The line that has this number here. */
  lineAt(chatId: string, seq: number): string | undefined {
    return this.store.linesOf(chatId).findLast((line) => line.seq === seq)?.id ?? this.#onPc(chatId, seq)?.id;
  }

  async read(asked: Asked, askPc: AskPc): Promise<Message[]> {
    const { conversationId, before, beforeSeq = Infinity, afterSeq, limit = pageSize } = asked;
    const lines = this.store.linesOf(conversationId) as readonly Message[];
    const ask = async (place: Partial<Asked>) => {
      const page = await askPc({ conversationId, limit, ...place });
      return page.map((line) => this.#numbered(line)).sort(lineOrder);
    };
    if (afterSeq !== undefined) {
      const onPc = afterSeq === 0 && !this.#holdsAll(conversationId) ? 0 : this.#onPc(conversationId, afterSeq)?.seq;
      return onPc === undefined ? lines.filter(({ seq }) => seq > afterSeq).slice(0, limit) : ask({ afterSeq: onPc });
    }

    const bound = before === undefined ? beforeSeq : lines.find(({ id }) => id === before)?.seq;
    if (bound === undefined) return ask({ before });
    const earlier = lines.filter(({ seq }) => seq < bound);
    // Lines of the same moment stay together: the next page begins before them all.
    const first = earlier.at(-limit)?.seq ?? -Infinity;
    const page = earlier.filter(({ seq }) => seq >= first);
    if (page.length >= limit || this.#holdsAll(conversationId)) return page;
    const withoutRest = () => {
      brokenOff.add(page);
      return page;
    };
    if (!this.isOnline()) return page.length > 0 || bound === Infinity ? withoutRest() : Promise.reject(linkLost());
    const oldest = page[0]?.id ?? this.lineAt(conversationId, bound);
    const asking = ask(oldest ? { before: oldest, limit: limit - page.length } : {});
    const older = await asking.catch((error) => (page.length > 0 ? undefined : Promise.reject(error)));
    if (!older) return withoutRest();
    return [...older.filter((line) => line.seq < bound && !page.some(({ id }) => id === line.id)), ...page].sort(
      lineOrder,
    );
  }

  /** The whole chat is younger than what a phone keeps. */
  #holdsAll(chatId: string): boolean {
    return (this.store.chat(chatId)?.createdAt ?? 0) > this.now() - phoneWindowMs;
  }

  #onPc(chatId: string, seq: number): Pick<Message, 'id' | 'seq'> | undefined {
    return this.#placeOnPc.get(`${chatId}/${seq}`);
  }

  #numbered(line: Message): Message {
    const { id, seq, conversationId, createdAt } = line;
    this.#placeOnPc.set(`${conversationId}/${createdAt}`, { id, seq });
    return replicaSeq(line);
  }
}
