import { interrupts } from '../../../../common/chats/line-levels.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';

const maxLines = 5;
const windowMinutes = 10;

/** An important line interrupts whoever works, so only the owner may send any number of them. */
export class ImportantLineLimiter {
  readonly #authors = new Map<string, { times: number[]; braked: boolean }>();

  constructor(private readonly services: Services) {}

  /** Whether the line counts as important; one over the limit is stored as normal. */
  important(line: Message): boolean {
    if (!interrupts(line)) return false;
    if (line.authorKind === 'external' && !isTrustedBridgeLine(line)) return false;
    if (line.authorId === humanId || line.authorKind === 'system' || line.kind !== 'text') return true;

    const key = `${isPersonId(line.authorId) ? 'people' : line.conversationId}\0${line.authorId}`;
    const now = this.services.clock.now();
    const before = this.#authors.get(key);
    const times = [...(before?.times.filter((time) => Math.abs(now - time) < windowMinutes * minuteMs) ?? []), now];
    const braked = times.length > maxLines;
    this.#authors.set(key, { times: times.slice(-maxLines), braked });
    if (!braked) return true;

    if (!before?.braked) this.#announce(line);
    guarded(this.services.log, 'demoting a braked important message failed', () => this.services.chats.demote(line.id));
    return false;
  }

  #announce({ conversationId, authorId }: Message): void {
    this.services.log.warn('important brake', { conversationId, authorId });
    guarded(this.services.log, 'important brake line failed', () => {
      const name = memberDisplayName(this.services, authorId);
      const text = `Important messages from ${name} count as normal for now: more than ${maxLines} in ${windowMinutes} minutes`;
      this.services.chats.status(conversationId, { type: 'note', text, details: { guard: 'important', authorId } });
    });
  }
}

function isTrustedBridgeLine(line: Message): boolean {
  return line.meta.bridge?.trusted === true;
}
