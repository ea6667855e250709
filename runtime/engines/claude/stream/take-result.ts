import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asNumber, asObject, asText } from '../../../../common/json.ts';
import type { TokenUsage } from '../../../../common/models/model-call-error.ts';
import type { ClaudeTurnState } from './turn-state.ts';

/** A process gives one result line for each message that it answers by itself, such as a steered line. */
export function takeResult(state: ClaudeTurnState, line: JsonObject): TokenUsage {
  state.done = true;
  state.subtype = asText(line.subtype) || undefined;
  state.isError = isFailedResult(line);
  state.sessionId = asText(line.session_id) || state.sessionId;
  state.finalText = asText(line.result);
  state.errorText = state.isError ? resultErrorText(line) : undefined;
  if ('structured_output' in line) state.structured = line.structured_output;
  for (const [model, used] of Object.entries(asObject(line.modelUsage))) {
    const window = asNumber(asObject(used).contextWindow) ?? 0;
    if (window > 0) state.contextWindows.set(model, window);
  }

  const costUsd = asNumber(line.total_cost_usd) ?? state.usage?.costUsd;
  state.usage = dropUndefined({ ...addUsage(state.usage, asObject(line.usage)), costUsd });
  return state.usage;
}

export function addUsage(before: TokenUsage | undefined, usage: JsonObject): TokenUsage {
  const add = (sum: number | undefined, more: unknown) =>
    asNumber(more) === undefined ? sum : Math.max(0, (sum ?? 0) + Number(more));
  return dropUndefined({
    inputTokens: (before?.inputTokens ?? 0) + allInputTokens(usage),
    outputTokens: add(before?.outputTokens, usage.output_tokens) ?? 0,
    cacheReadTokens: add(before?.cacheReadTokens, usage.cache_read_input_tokens),
    cacheWriteTokens: add(before?.cacheWriteTokens, usage.cache_creation_input_tokens),
  });
}

/** A failure of the model service has the subtype "success". */
export function isFailedResult({ is_error, subtype }: JsonObject): boolean {
  return is_error === true || (asText(subtype) || 'success') !== 'success';
}

export function resultErrorText({ result, errors }: JsonObject): string {
  return asText(result) || (Array.isArray(errors) ? errors.map(asText).join('; ') : '');
}

export function allInputTokens(usage: JsonObject): number {
  const counts = [usage.input_tokens, usage.cache_read_input_tokens, usage.cache_creation_input_tokens];
  return counts.reduce((sum: number, count) => sum + (asNumber(count) ?? 0), 0);
}
