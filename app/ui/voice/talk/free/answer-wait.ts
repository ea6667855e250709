import type { Sent } from '../../../../../common/methods/methods.ts';
import type { Hearing } from '../../../../../common/records/hearing.ts';
import type { Message } from '../../../../../common/records/message.ts';
import { firstChars } from '../../../../../common/text/cut-text.ts';

type TurnReport = Sent<'calls.turn'>;

interface Turn {
  endedAt: number;
  heard?: Pick<TurnReport, 'heardMs' | 'heardBy'>;
  line?: { conversationId: string; seq: number; callId: string };
  answer?: Pick<TurnReport, 'answerMs' | 'answeredBy' | 'model'>;
}

/** Measures how long the person waits, from their last word to the answer's first. */
export class AnswerWait {
  #turn?: Turn;

  constructor(
    private readonly now: () => number,
    private readonly report: (turn: TurnReport) => void,
  ) {}

  /** What is said before a line is sent belongs to it. */
  spoke(endedAt: number): void {
    if (!this.#turn || this.#turn.line) this.#turn = { endedAt };
  }

  heard(by: Hearing['by']): void {
    if (this.#turn) this.#turn.heard ??= { heardMs: this.#passed(this.#turn), heardBy: by ?? 'unknown' };
  }

  sent({ conversationId, seq, meta }: Message): void {
    const turn = this.#turn;
    if (!turn || turn.line) return;
    const callId = meta.call?.id;
    if (turn.heard && callId) turn.line = { conversationId, seq, callId };
    else this.#turn = undefined;
  }

  seen({ conversationId, seq, kind, silent, authorKind, meta }: Message): void {
    const turn = this.#turn;
    if (!turn?.line || turn.answer || kind === 'status' || silent) return;
    if (conversationId !== turn.line.conversationId || seq <= turn.line.seq) return;
    const isOfCall = meta.call?.id === turn.line.callId;
    const byAgent = meta.call?.voice === 'talker' ? 'talker' : 'turn';
    const answeredBy = authorKind === 'agent' ? byAgent : authorKind === 'system' && isOfCall ? 'program' : undefined;
    if (!answeredBy) return;
    const model = meta.model && firstChars(meta.model, 80);
    turn.answer = { answerMs: this.#passed(turn), answeredBy, ...(model && { model }) };
  }

  /** A line goes to the voice that reads it. */
  spoken(): void {
    const turn = this.#turn;
    if (!turn?.heard || !turn.line || !turn.answer) return;
    this.#turn = undefined;
    this.report({ callId: turn.line.callId, ...turn.heard, ...turn.answer, speakMs: this.#passed(turn) });
  }

  #passed({ endedAt }: Turn): number {
    return Math.max(0, Math.round(this.now() - endedAt));
  }
}
