import { redactUrls, redactUrlsNarrow } from '../../../../common/redaction/redact-urls.ts';

// Group 1 is the opening line, group 4 the code, group 5 the closing line.
const closedAppFence = /^( {0,3}(([`~])\3{2,})[ \t]*app\b[^\n]*\n)([\s\S]*?)(^ {0,3}\2\3*[ \t\r]*$)/gim;

/** Hides credentials in the web addresses of an agent's line. A mini-app's code gets the narrow rule, to keep working. */
export function maskAgentBody(body: string): string {
  if (!body.includes('://')) return body;
  let masked = '';
  let from = 0;
  for (const { index, 0: fence, 1: opening, 4: code = '', 5: closing } of body.matchAll(closedAppFence)) {
    masked += `${redactUrls(body.slice(from, index))}${opening}${redactUrlsNarrow(code)}${closing}`;
    from = index + fence.length;
  }
  return masked + redactUrls(body.slice(from));
}
