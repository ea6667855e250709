import { dropUndefined } from '../../../common/columns.ts';
import type { TokenUsage } from '../../../common/models/model-call-error.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { LogFields } from '../../../machine/log/log.ts';
import type { EngineEvent } from '../../engines/contract/engine-event.ts';
import type { EngineResult } from '../../engines/contract/engine-request.ts';
import { cachedTokens } from '../http/usage-tally.ts';

/** Measures one line of a conversation for the log. */
export class LineMeter {
  readonly #startedAt: number;
  #firstMs?: number;
  #other?: Record<string, number>;

  constructor(private readonly clock: Clock) {
    this.#startedAt = clock.now();
  }

  see({ type }: EngineEvent): void {
    if (type === 'text') this.#firstMs ??= this.clock.now() - this.#startedAt;
    if (type === 'commentary' || type === 'tool_start')
      this.#other = { ...this.#other, [type]: (this.#other?.[type] ?? 0) + 1 };
  }

  fields({ stop, usage }: EngineResult): LogFields {
    const use = usage && { ...useFields(usage), write: usage.cacheWriteTokens ?? 0 };
    return dropUndefined({
      stop,
      ms: this.clock.now() - this.#startedAt,
      firstMs: this.#firstMs,
      other: this.#other,
      use,
    });
  }
}

export function useFields(usage: TokenUsage) {
  return { input: usage.inputTokens, cached: cachedTokens(usage), output: usage.outputTokens };
}
