import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject } from '../../../../common/json.ts';
import type { UsageEvent } from '../../contract/engine-event.ts';

export function totalIn({ tokenUsage }: JsonObject): number | undefined {
  return asNumber(asObject(asObject(tokenUsage).total).totalTokens);
}

/** Adds up a turn's model calls. Codex repeats its last report after a resume, a refusal and around a compaction. */
export class TurnUsage {
  readonly sum = { inputTokens: 0, outputTokens: 0, cachedInputTokens: 0 };
  modelCalls = 0;
  contextTokens?: number;
  contextWindow?: number;

  constructor(
    /** The thread's tokens before the turn. */
    private total: number | undefined,
    private readonly knownContextTokens: number | undefined,
  ) {}

  /** A report of an earlier turn. */
  skip(params: JsonObject): void {
    this.total = totalIn(params);
  }

  add(params: JsonObject): UsageEvent | undefined {
    const report = asObject(params.tokenUsage);
    const last = asObject(report.last);
    const [total, contextTokens] = [totalIn(params), asNumber(last.totalTokens)];
    const isRepeated = this.total === undefined ? contextTokens === this.knownContextTokens : total === this.total;
    this.total = total;
    this.contextTokens = contextTokens ?? this.contextTokens;
    this.contextWindow = asNumber(report.modelContextWindow) ?? this.contextWindow;
    if (isRepeated) return undefined;

    const call = { ...this.sum };
    for (const key of ['inputTokens', 'outputTokens', 'cachedInputTokens'] as const) {
      call[key] = asNumber(last[key]) ?? 0;
      this.sum[key] += call[key];
    }
    return { type: 'usage', ...call, contextTokens, modelCalls: ++this.modelCalls };
  }
}
