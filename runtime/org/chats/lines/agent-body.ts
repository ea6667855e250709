import { redactUrls, redactUrlsNarrow } from '../../../../common/redaction/redact-urls.ts';
import { withWholeLinks } from '../../../security/gate/whole-links.ts';
import type { Services } from '../../../services.ts';

const appOpenings = /^ {0,3}((`|~)\2{2,})[ \t]*app\b[^\n]*\n/gim;
const closings = /^ {0,3}(`{3,}|~{3,})[ \t\r]*$/gm;

/** An agent's line as it may stand in a chat: no address in it has credentials, and none is hidden that others had written. */
export function agentBody(services: Pick<Services, 'runs'>, runId: string | undefined, body: string): string {
  return maskAddresses(withWholeLinks(services, runId, body));
}

/** A mini-app's code gets the narrow rule, to keep working. */
function maskAddresses(body: string): string {
  if (!body.includes('://')) return body;
  const ends = [...body.matchAll(closings)];
  let masked = '';
  let from = 0;
  let next = 0;
  // After an opening that nothing closes, none of its kind is closed that is as long: each would search to the end.
  const unclosed: Record<string, number> = {};
  for (const { index, 0: opening, 1: marker = '', 2: mark = '' } of body.matchAll(appOpenings)) {
    if (index < from || marker.length >= (unclosed[mark] ?? Infinity)) continue;
    const codeFrom = index + opening.length;
    while ((ends[next]?.index ?? Infinity) < codeFrom) next++;
    let at = next;
    while (at < ends.length && !ends[at]?.[1]?.startsWith(marker)) at++;
    const end = ends[at];
    if (end) {
      const code = body.slice(codeFrom, end.index);
      masked += `${redactUrls(body.slice(from, index))}${opening}${redactUrlsNarrow(code)}${end[0]}`;
      from = end.index + end[0].length;
    } else unclosed[mark] = marker.length;
  }
  return masked + redactUrls(body.slice(from));
}
