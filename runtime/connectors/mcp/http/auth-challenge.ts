import { firstChars } from '../../../../common/text/cut-text.ts';
import { McpAuthRequired } from '../mcp-errors.ts';

const maxHeaderChars = 8192;
const tokenChars = /[\w!#$%&'*+.^`|~-]+/y;
const blanks = /[ \t]*/y;
const gaps = /[ \t,]*/y;
const quoted = /"((?:[^"\\]|\\.)*)"/sy;
const unquoted = /[^ \t,]*/y;

/** One way to sign in that a server offers in its `WWW-Authenticate` header. */
interface AuthChallenge {
  /** In lower case, as the parameters' names are. */
  scheme: string;
  params: Map<string, string>;
}

/** The sign-in that an answer asks for. A 403 asks for one only when the scopes did not reach. */
export function authRequiredFor(status: number, header: string | null): McpAuthRequired | undefined {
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
