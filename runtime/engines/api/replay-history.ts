import { errorResult, textResult } from '../../tools/tool-result.ts';
import type { PastCall, PastMessage } from '../contract/engine-request.ts';
import { wireToolName } from '../shared/tool-calls.ts';
import type { CallResult } from './api-conversation.ts';

interface Replay {
  input(parts: string[]): void;
  answer(text: string, calls: (PastCall & { name: string })[]): void;
  results(results: CallResult[]): void;
}

/** Each wire writes earlier turns just as it wrote them then, or the provider's cache would miss. */
export function replayHistory(history: readonly PastMessage[] = [], wire: Replay): void {
  for (const message of history) {
    if (message.role === 'user') {
      wire.input(message.parts);
      continue;
    }
    const { text, calls } = message;
    wire.answer(
      text,
      calls.map((call) => ({ ...call, name: wireToolName(call.tool) })),
    );
    const results = calls.map(({ id, output, isError }) => ({
      id,
      output: (isError ? errorResult : textResult)(output),
    }));
    if (results.length > 0) wire.results(results);
  }
}
