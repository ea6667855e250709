import { asObject, type JsonObject } from '../../../../common/json.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { discardBody, readErrorBody } from '../../../models/http/read-body.ts';
import { HttpStatusError, McpAuthRequired, type RpcFault, SessionExpired } from '../mcp-errors.ts';
import { parseAppJson } from '../parse-app-json.ts';
import { mediaType } from './read-answer.ts';
import { type HttpSession, statelessVersion } from './request-headers.ts';

const maxFaultBytes = 64 * 1024;
/** Invalid request, and the code that servers give what has no other. */
const vagueCodes = [-32600, -32000];

const maxHeaderChars = 8192;
const tokenChars = /[\w!#$%&'*+.^`|~-]+/y;
const blanks = /[ \t]*/y;
const gaps = /[ \t,]*/y;
const quoted = /"((?:[^"\\]|\\.)*)"/sy;
const unquoted = /[^ \t,]*/y;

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

/** One way to sign in that a server offers in its `WWW-Authenticate` header. */
interface AuthChallenge {
  /** In lower case, as the parameters' names are. */
  scheme: string;
  params: Map<string, string>;
}

/** The sign-in that an answer asks for. A 403 asks for one only when the scopes did not reach. */
function authRequiredFor(status: number, header: string | null): McpAuthRequired | undefined {
  if (status !== 401 && status !== 403) return undefined;
  const challenges = parseAuthChallenges(header ?? '');
  const params = (challenges.find(({ scheme }) => scheme === 'bearer') ?? challenges[0])?.params;
  const param = (name: string, max: number) => {
    const value = (params?.get(name) ?? '').replace(/[\u0000-\u001f\u007f]/g, '').trim();
    return firstChars(value, max) || undefined;
  };
  const error = param('error', 64);
  if (status === 403 && error !== 'insufficient_scope') return undefined;
  const resourceMetadata = param('resource_metadata', 2048);
  return new McpAuthRequired(status, { resourceMetadata, scope: param('scope', 2048), error });
}

function parseAuthChallenges(header: string): AuthChallenge[] {
  const text = header.slice(0, maxHeaderChars);
  const challenges: AuthChallenge[] = [];
  let at = 0;
  const take = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at;
    const match = pattern.exec(text);
    at += match?.[0].length ?? 0;
    return match;
  };

  for (take(gaps); at < text.length; take(gaps)) {
    const name = take(tokenChars)?.[0].toLowerCase();
    if (!name) {
      at++;
      continue;
    }
    take(blanks);
    const params = challenges.at(-1)?.params;
    if (text[at] !== '=' || !params) {
      challenges.push({ scheme: name, params: new Map() });
      continue;
    }
    at++;
    take(blanks);
    const value = text[at] === '"' ? take(quoted)?.[1]?.replace(/\\(.)/gs, '$1') : take(unquoted)?.[0];
    if (value === undefined) break;
    if (!params.has(name)) params.set(name, value);
  }
  return challenges;
}
