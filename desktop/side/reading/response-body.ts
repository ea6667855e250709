import { asText } from '../../../common/json.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';

export interface ResponseBody {
  body: string;
  base64Encoded: boolean;
}

/** The body of a listed request, while the browser keeps it. */
export async function responseBody(cdp: DevtoolsSession, requestId: string): Promise<ResponseBody | undefined> {
  // The browser never had one for a redirect.
  if (requestId.includes('~')) return undefined;
  for (const session of cdp.all()) {
    const found = await session.send('Network.getResponseBody', { requestId }).catch(() => undefined);
    if (found) return { body: asText(found.body), base64Encoded: found.base64Encoded === true };
  }
  return undefined;
}
