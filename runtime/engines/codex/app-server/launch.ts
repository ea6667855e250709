import { stat } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { asObject, asText } from '../../../../common/json.ts';
import { loginFiles } from '../../../models/accounts/sign-ins/homes/home-places.ts';
import { childEnv } from '../../../ot/child-env.ts';
import type { Environment } from '../../../outside/addresses.ts';
import { cliEnv } from '../../cli/cli-env.ts';
import type { CliExecutable } from '../../cli/run-cli.ts';
import type { CodexConnection } from './codex-connection.ts';
import { disabledFeatures } from './features.ts';

const overrides = [
  'check_for_update_on_startup=false',
  'suppress_unstable_features_warning=true',
  // Keeps a working folder's AGENTS.md out of the prompt.
  'project_doc_max_bytes=0',
  'notify=[]',
];

export function appServerArgs({ prefixArgs }: CliExecutable): string[] {
  const settings = [...disabledFeatures.map((name) => `features.${name}=false`), ...overrides];
  return [...prefixArgs, 'app-server', '--listen', 'stdio://', ...settings.flatMap((entry) => ['-c', entry])];
}

export function appServerEnv(
  base: Environment,
  home: string | undefined,
  { command }: CliExecutable,
  platform: NodeJS.Platform,
): Environment {
  const isExe = win32.basename(command).toLowerCase() === 'codex.exe';
  return childEnv(cliEnv(base, { CODEX_HOME: home }), platform, isExe ? command : undefined);
}

/** Changes with each sign-in. */
export async function loginStamp(home: string | undefined): Promise<string> {
  const [file] = loginFiles('codex');
  const stats = home && file ? await stat(join(home, file)).catch(() => undefined) : undefined;
  return stats ? `${stats.mtimeMs}:${stats.size}` : '';
}

/** Gives the version of Codex, when it names one. */
export async function shakeHands(client: CodexConnection, version: string): Promise<string | undefined> {
  const clientInfo = { name: 'ostrel', title: 'Tamsel', version };
  const answer = await client.request('initialize', { clientInfo, capabilities: { experimentalApi: true } }, 30_000);
  client.notify('initialized');
  return /\/(\d+\.\d+\.\d+[^\s()]*)/.exec(asText(asObject(answer).userAgent))?.[1];
}
