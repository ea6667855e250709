import type { Message } from '../../../../common/records/message.ts';

/**
 * Picks each line of the chats that goes out, once: when it is final for the first time. Lines are announced again
 * whenever they change, so only those whose writing was seen are awaited. A restart drops unfinished lines, but for those
 * that other PCs write.
 */
export class OutgoingLines {
  readonly #awaited: Set<string>;

  constructor(begun: readonly Message[]) {
    this.#awaited = new Set(begun.map(({ id }) => id));
  }

  created(line: Message): boolean {
    return this.#isFinished(line) && isMirrored(line);
  }

  updated(line: Message): boolean {
    return this.#awaited.has(line.id) && this.#isFinished(line) && isMirrored(line);
  }

  removed(id: string): void {
    this.#awaited.delete(id);
  }

  #isFinished({ id, state, meta: { call } }: Message): boolean {
    // Somebody may speak over a line of the free voice: the rest of it was never said.
    const isFinished = state !== 'streaming' && (call?.voice !== 'talker' || call.spoken === true);
    if (isFinished) this.#awaited.delete(id);
    else this.#awaited.add(id);
    return isFinished;
  }
}

/** What people and agents say in the app. What came over a bridge goes out over none. */
function isMirrored({ kind, state, silent, authorKind, meta, body, attachments }: Message): boolean {
  return (
    kind === 'text' &&
    state === 'final' &&
    !silent &&
    (authorKind === 'human' || authorKind === 'agent') &&
    meta.via !== 'bridge' &&
    (body.trim() !== '' || attachments.length > 0)
  );
}
