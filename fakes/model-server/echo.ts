import { markedCalls, markers, withoutMarkers } from '../../runtime/engines/fake/markers.ts';
import { othersLines } from '../../runtime/engines/fake/received-lines.ts';
import type { ModelRequest } from './model-request.ts';
import type { Step } from './steps.ts';

const statusMarker = /\[\[status:([45]\d\d)\]\]/;

/**
 * The answer to a request that nobody scripted: it repeats what is new, and obeys `[[tool:name {…}]]`, `[[limit]]`,
 * `[[fail]]` and `[[status:401]]` there.
 */
export function echo({ news, results, entries }: ModelRequest, paceMs?: number): Step[] {
  const said = othersLines(news.replace(/^<live>$.*?^<\/live>$/ms, ''))
    .join('\n')
    .trim();
  const status = statusMarker.exec(said.replace('[[limit]]', '[[status:429]]').replace('[[fail]]', '[[status:500]]'));
  if (status) return [{ status: Number(status[1]) }];
  const calls = markedCalls(said, markers.tool, news);
  if (calls.length > 0) return calls.map(({ name, args }) => ({ tool: name, args }));

  const nameOf = (id: string) =>
    entries.filter((entry) => entry.role === 'call').findLast((call) => call.id === id)?.name;
  const parts = results.map(({ id, text }) => `${nameOf(id)} → ${text}`);
  if (said || parts.length === 0) parts.push(`Echo: ${withoutMarkers(said)}`);
  return [{ text: parts.join('\n\n'), paceMs }];
}
