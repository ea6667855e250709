import { dropUndefined, eachField } from '../../../../common/columns.ts';
import { isPlainObject, trimmed, tryParseJson } from '../../../../common/json.ts';
import type { CliResult } from '../../../engines/cli/run-cli.ts';

/** Empty when the CLI's answer could not be read. */
export interface LoginStatus {
  loggedIn?: boolean;
  /** "api" for a login with an API key. */
  method?: string;
}

/** What `codex login status` printed. */
export function readCodexLoginStatus({ code, stdout, stderr }: CliResult): LoginStatus {
  const said = `${stdout}\n${stderr}`;
  if (/not logged in/i.test(said)) return { loggedIn: false };
  if (code !== 0 || !/logged in|api key configured/i.test(said)) return {};
  return { loggedIn: true, method: /api key/i.test(said) ? 'api' : 'chatgpt' };
}

export interface ClaudeLogin extends LoginStatus {
  email?: string;
  plan?: string;
}

/** What `claude auth status --json` printed. Signed out, it exits with 1 and still answers. */
export function readClaudeLogin({ stdout }: CliResult): ClaudeLogin {
  const status = tryParseJson(stdout.slice(stdout.indexOf('{'), stdout.lastIndexOf('}') + 1));
  if (!isPlainObject(status) || typeof status.loggedIn !== 'boolean') return {};
  if (!status.loggedIn) return { loggedIn: false };
  const read = (field: unknown, max: number) => trimmed(field).slice(0, max) || undefined;
  const method = read(status.authMethod, 40)?.replace(/.*api.*/i, 'api');
  const plan = read(status.subscriptionType, 40)?.toLowerCase();
  return eachField({ loggedIn: true, method, email: read(status.email, 200), plan });
}

export function readClaudeLoginStatus(result: CliResult): LoginStatus {
  const { loggedIn, method } = readClaudeLogin(result);
  return dropUndefined({ loggedIn, method });
}
