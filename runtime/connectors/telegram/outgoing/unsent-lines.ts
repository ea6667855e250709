import type { Services } from '../../../services.ts';

const namespace = 'telegram-unsent';

export interface UnsentLine {
  bridgeId: string;
  messageId: string;
  seq: number;
  /** The piece from which the sending goes on. */
  from: number;
}

/** The lines that the bridges have still to send, in their order. They outlast a restart; their words stay in the chat. */
export class UnsentLines {
  constructor(private readonly services: Pick<Services, 'kv' | 'clock'>) {}

  /** Those of all bridges, or of one. */
  list(bridgeId?: string): UnsentLine[] {
    const prefix = bridgeId === undefined ? undefined : `${bridgeId}|`;
    return this.services.kv.list<UnsentLine>(namespace, prefix).flatMap(({ value }) => value ?? []);
  }

  put(line: UnsentLine): void {
    this.services.kv.set(namespace, keyOf(line), line, this.services.clock.now());
  }

  remove(line: UnsentLine): void {
    this.services.kv.delete(namespace, keyOf(line));
  }

  forget(bridgeId: string): void {
    this.services.kv.deletePrefix(namespace, `${bridgeId}|`);
  }
}

function keyOf({ bridgeId, seq }: UnsentLine): string {
  return `${bridgeId}|${String(seq).padStart(12, '0')}`;
}
