import { asObject, type JsonObject } from '../../../../common/json.ts';
import { discardBody, readErrorBody } from '../../../models/http/read-body.ts';
import { HttpStatusError, type RpcFault, SessionExpired } from '../mcp-errors.ts';
import { parseAppJson } from '../parse-app-json.ts';
import { mediaType } from './answer-text.ts';
import { authRequiredFor } from './auth-challenge.ts';
import { type HttpSession, statelessVersion } from './request-headers.ts';

const maxFaultBytes = 64 * 1024;
/** Invalid request, and the code that servers give what has no other. */
const vagueCodes = [-32600, -32000];

/** What an answer with an error status means for the message. `session` is the one that the message was sent in. */
export async function refusalOf(
  answer: Response,
  message: JsonObject,
  session: HttpSession,
  toolCall: boolean,
): Promise<Error> {
  const { status } = answer;
  const demand = authRequiredFor(status, answer.headers.get('www-authenticate'));
  const isRequest = message.method !== undefined && message.id !== undefined;
  const inSession = isRequest && session.id !== undefined && statelessVersion(message) === undefined;
  if (demand || (status === 404 && inSession)) {
    await discardBody(answer);
    return demand ?? new SessionExpired();
  }
  const rpc = await readFault(answer);
  if (status === 400 && inSession && (!rpc || vagueCodes.includes(rpc.code))) return new SessionExpired();
  return new HttpStatusError(status, { rpc, sent: toolCall && status >= 500 });
}

async function readFault(answer: Response): Promise<RpcFault | undefined> {
  if (!mediaType(answer).includes('json')) {
    await discardBody(answer);
    return undefined;
  }
  const { code, data } = asObject(asObject(parseAppJson(await readErrorBody(answer, maxFaultBytes))).error);
  return typeof code === 'number' ? { code, data } : undefined;
}
