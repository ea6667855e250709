import { errorResult, textResult } from '../../tools/tool-result.ts';
import type { Keepsake, PastCall, PastMessage } from '../contract/engine-request.ts';
import { wireToolName } from '../shared/tool-calls.ts';
import type { CallResult } from './api-conversation.ts';
import { plainCallId } from './services/call-ids.ts';

interface ReplayedTurns {
  history?: readonly PastMessage[];
  /** The answers of this service and model go back with all that it sent. */
  by?: string;
  /** Makes the id of a call that others made into one that the service takes. */
  callId?(id: string): string;
}

interface Replay {
  input(parts: string[]): void;
  answer(text: string, calls: (PastCall & { name: string })[], kept?: Keepsake): void;
  results(results: CallResult[]): void;
}

/** Each wire writes earlier turns just as it wrote them then, or the provider's cache would miss. */
export function replayHistory({ history = [], by, callId = plainCallId }: ReplayedTurns, wire: Replay): void {
  for (const message of history) {
    if (message.role === 'user') {
      wire.input(message.parts);
      continue;
    }
    const kept = message.kept?.by === by ? message.kept : undefined;
    const calls = message.calls.map((call) => ({
      ...call,
      id: kept ? call.id : callId(call.id),
      name: wireToolName(call.tool),
    }));
    wire.answer(message.text, calls, kept);
    const results = calls.map(({ id, output, isError }) => ({
      id,
      output: (isError ? errorResult : textResult)(output),
    }));
    if (results.length > 0) wire.results(results);
  }
}
