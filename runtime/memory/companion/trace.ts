import { toJson } from '../../../common/columns.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { TraceCall } from '../../engines/contract/engine-request.ts';
import type { Services } from '../../services.ts';

const namespace = 'subconscious_trace';
const leastCallChars = 80;
const agingTools = ['subconscious', 'vector.search', 'knowledge.open'];

/** The companion's notes for an agent's next turn, which sees them as earlier tool calls. */
export interface SubconsciousTrace {
  calls: (TraceCall & { at?: number })[];
}

type Store = Pick<Services, 'kv' | 'clock'>;

/** `budget` is in tokens of four characters. */
export function cutTrace({ calls }: SubconsciousTrace, budget = 600): SubconsciousTrace {
  const kept: SubconsciousTrace['calls'] = [];
  let left = budget * 4;
  for (const call of calls) {
    left -= call.tool.length + JSON.stringify(call.args).length;
    if (left < leastCallChars) break;
    const output = call.output.trim();
    kept.push({
      ...call,
      output: output.length <= left ? output : `${firstChars(output, left - 8).trimEnd()} … [cut]`,
    });
    left -= output.length;
  }
  return { calls: kept };
}

export function storeTrace(store: Store, key: string, { calls }: SubconsciousTrace): void {
  const at = store.clock.now();
  const stamped = calls.map((call) => ({ ...call, at: call.at ?? at }));
  store.kv.set(namespace, key, cutTrace({ calls: [...storedCalls(store, key), ...stamped] }), at);
}

export function takeStoredTrace(store: Store, key: string): SubconsciousTrace | undefined {
  const since = store.clock.now() - dayMs;
  const calls = storedCalls(store, key).filter(({ tool, at = -Infinity }) => at >= since || !agingTools.includes(tool));
  store.kv.delete(namespace, key);
  return calls.length > 0 ? { calls } : undefined;
}

export function forgetTraces({ kv }: Store, test: (text: string) => boolean): void {
  for (const { key, value } of kv.list(namespace)) if (test(toJson(value))) kv.delete(namespace, key);
}

function storedCalls({ kv }: Store, key: string): SubconsciousTrace['calls'] {
  const calls = kv.get<SubconsciousTrace>(namespace, key)?.calls;
  return Array.isArray(calls) ? calls : [];
}
