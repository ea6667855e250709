import { win32 } from 'node:path';
import { secondMs } from '../../../common/time/durations.ts';
import { envValue } from '../../../machine/files/platform.ts';
import type { ProcessSupervisor } from '../../../machine/processes/process-supervisor.ts';
import { type CliResult, runCli } from '../../engines/cli/run-cli.ts';
import type { Environment } from '../../outside/addresses.ts';

const registryKeys = ['HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment', 'HKCU\\Environment'];

/** The PATH that a program started now would get: an installer may have changed it since the runtime's start. */
export async function freshWindowsPath(supervisor: ProcessSupervisor, env: Environment): Promise<string | undefined> {
  const path = win32.join(envValue(env, 'SystemRoot', 'win32') || 'C:\\Windows', 'System32', 'reg.exe');
  const reg = { command: path, prefixArgs: [], path };
  const options = { owner: 'fresh-path', env: { ...env }, timeoutMs: 5 * secondMs, maxBytes: 64 * 1024 };
  const queries = registryKeys.map((key) => runCli(supervisor, reg, ['query', key, '/v', 'Path'], options));
  return registryPath(await Promise.all(queries).catch(() => []), env);
}

/** Nothing when a query gave no answer at all: half a PATH could find the wrong program. */
export function registryPath(answers: Pick<CliResult, 'code' | 'stdout'>[], env: Environment): string | undefined {
  if (answers.some(({ code }) => code === null)) return undefined;
  const folders = answers
    .flatMap(
      ({ code, stdout }) => (code === 0 && /^\s*Path[ \t]+REG_(?:EXPAND_)?SZ[ \t]+(.*)$/im.exec(stdout)?.[1]) || [],
    )
    .flatMap((value) => value.replace(/%([^%;]+)%/g, (whole, name) => envValue(env, name, 'win32') ?? whole).split(';'))
    .map((folder) =>
      folder
        .trim()
        .replace(/^"(.*)"$/, '$1')
        .trim(),
    )
    .filter((folder) => /^[a-z]:[\\/][^%]*$/i.test(folder));
  return folders.join(';') || undefined;
}
