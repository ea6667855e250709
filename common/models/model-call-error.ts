import type { ErrorData } from '../errors.ts';

export interface TokenUsage {
  inputTokens: number;
  outputTokens: number;
  costUsd?: number;
  cachedInputTokens?: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
}

/** A failed call to a model. `errorData` does not know it: whoever makes model calls takes its `data`. */
export class ModelCallError extends Error {
  override readonly name = 'ModelCallError';

  constructor(
    readonly data: ErrorData,
    /** What was spent before the failure. */
    readonly usage?: TokenUsage,
  ) {
    super(data.message);
  }
}
