import { clamp } from '../../../common/clamp.ts';
import { newId } from '../../../common/ids.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

const stepMs = 30 * secondMs;

interface Paid {
  agentId: string;
  perMinuteUsd: number;
  booked(costUsd: number): void;
}

/** Books each second of one paid connection once, under an id of its own: every half minute, and the rest at its end. */
export class ConnectionBill {
  readonly #id: string;
  readonly #timer = setInterval(() => this.#book(), stepMs).unref();
  #countedTo: number;
  #owedMs = 0;
  #ended = false;

  constructor(
    private readonly services: Pick<Services, 'spend' | 'clock' | 'log'>,
    private readonly paid: Paid,
  ) {
    this.#countedTo = services.clock.now();
    this.#id = newId('vcn', this.#countedTo);
  }

  end(): void {
    if (this.#ended) return;
    this.#ended = true;
    clearInterval(this.#timer);
    this.#book();
  }

  #book(): void {
    const { spend, clock, log } = this.services;
    const { agentId, perMinuteUsd, booked } = this.paid;
    const now = clock.now();
    // While this PC slept no sound went out, and a clock that was set is no speech.
    this.#owedMs += clamp(now - this.#countedTo, 0, 2 * stepMs);
    this.#countedTo = now;
    const costUsd = (this.#owedMs / minuteMs) * perMinuteUsd;
    guarded(log, 'call voice not booked', () => {
      spend.record({ agentId, amount: costUsd, currency: 'USD', kind: 'tokens', ref: `voice:${this.#id}` });
      this.#owedMs = 0;
      if (costUsd > 0) booked(costUsd);
    });
  }
}
