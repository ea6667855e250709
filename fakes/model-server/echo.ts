import { markedCalls, markers, withoutMarkers } from '../../runtime/engines/fake/markers.ts';
import type { ModelRequest } from './model-request.ts';
import type { Step } from './steps.ts';

const statusMarker = /\[\[status:([45]\d\d)\]\]/;

/**
 * The answer to a request that nobody scripted: it repeats what is new, and obeys `[[tool:name {…}]]`, `[[limit]]`,
 * `[[fail]]` and `[[status:401]]` there. The engines send earlier chat lines again, so only the last paragraph counts.
 */
export function echo({ news, results, entries }: ModelRequest, paceMs?: number): Step[] {
  const said = news.replace(/^<live>$.*?^<\/live>$/ms, '').trim();
  const last = said.split('\n\n').at(-1) ?? '';
  const status = statusMarker.exec(last.replace('[[limit]]', '[[status:429]]').replace('[[fail]]', '[[status:500]]'));
  if (status) return [{ status: Number(status[1]) }];
  const calls = markedCalls(last, markers.tool, news);
  if (calls.length > 0) return calls.map(({ name, args }) => ({ tool: name, args }));

  const nameOf = (id: string) =>
    entries.filter((entry) => entry.role === 'call').findLast((call) => call.id === id)?.name;
  const parts = results.map(({ id, text }) => `${nameOf(id)} → ${text}`);
  if (last || parts.length === 0) parts.push(`Echo: ${withoutMarkers(last)}`);
  return [{ text: parts.join('\n\n'), paceMs }];
}
