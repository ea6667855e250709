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

/** What `claude auth status --json` printed. */
export function readClaudeLoginStatus({ stdout }: CliResult): LoginStatus {
  const status = tryParseJson(stdout.slice(stdout.indexOf('{'), stdout.lastIndexOf('}') + 1));
  if (!isPlainObject(status) || typeof status.loggedIn !== 'boolean') return {};
  const method = trimmed(status.authMethod).slice(0, 40);
  if (!status.loggedIn || !method) return { loggedIn: status.loggedIn };
  return { loggedIn: true, method: /api/i.test(method) ? 'api' : method };
}
