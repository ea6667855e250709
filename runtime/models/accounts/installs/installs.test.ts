import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { minuteMs } from '../../../../common/time/durations.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testServices } from '../../../../tests/support/test-services.ts';
import type { Engine } from '../../../engines/contract/engine.ts';
import { EngineRegistry } from '../../../engines/engine-registry.ts';
import { type Environment, readAddresses } from '../../../outside/addresses.ts';
import { anAccount } from '../account.test-support.ts';
import { CliInstaller } from './cli-installer.ts';
import { installScriptCommand, npmInstallCommand } from './install-commands.ts';
import { installPwsh7 } from './install-pwsh7.ts';

const leaveCodex = ': > "$PATH/codex"; /bin/chmod +x "$PATH/codex"';

/** A PC whose installers are played by `script`, and whose PATH is one folder. */
async function machine(script: string, { npm = false, limitMs = minuteMs, env = {} as Environment } = {}) {
  const folder = tempFolder();
  const [bin, standIn, calls] = [join(folder, 'bin'), join(folder, 'stand-in'), join(folder, 'calls')];
  mkdirSync(bin);
  writeFileSync(standIn, `#!/bin/sh\necho "$*$OPENAI_API_KEY" >> ${calls}\n${script}\n`, { mode: 0o755 });
  if (npm) writeFileSync(join(bin, 'npm'), '', { mode: 0o755 });
  const services = await testServices({}, { PATH: bin, TAMSEL_INSTALLER_STAND_IN: standIn, ...env });
  const detect = vi.fn();
  const accounts = Object.assign(services.accounts, { demo: false, detect });
  const checkAccount = vi.fn(async () => ({ state: 'ok' }));
  const addEngine = () => {
    services.engines = new EngineRegistry({ codex: () => ({ checkAccount, dispose() {} }) as unknown as Engine });
  };
  const ran = () => (existsSync(calls) ? readFileSync(calls, 'utf8').trim().split('\n') : []);
  return { services, installer: new CliInstaller(accounts, limitMs), ran, detect, addEngine, checkAccount };
}

test('callers share one install, which falls back to npm, sees no provider key and is not repeated', async () => {
  const { installer, ran, detect } = await machine(`[ "$2" = install ] || exit 1; ${leaveCodex}`, {
    npm: true,
    env: { OPENAI_API_KEY: 'made-up' },
  });
  await Promise.all([installer.install('codex'), installer.install('codex')]);
  await installer.install('codex');
  expect(ran()).toEqual([
    expect.stringMatching(/^\/bin\/bash -c set -o pipefail; curl .* \| sh install http:\/\/127\.0\.0\.1:1/),
    expect.stringMatching(/npm install -g @openai\/codex@latest$/),
  ]);
  expect(detect.mock.calls).toEqual([[true]]);
});

test.each([
  ['fails', `${leaveCodex}; exit 3`, minuteMs],
  ['leaves no program', 'exit 0', minuteMs],
  ['hangs', '/bin/sleep 600', 50],
])('an installer that %s ends in one sentence, with nothing left running', async (_, script, limitMs) => {
  const { installer, services } = await machine(script, { limitMs });
  await expect(installer.install('codex')).rejects.toThrow('Could not install Codex. Check your connection');
  expect(services.supervisor.leases()).toEqual([]);
  expect(services.log.problems()).toEqual(['cli install failed']);
});

test('nothing runs without Node.js, or in the demo', async () => {
  const { installer, services, ran } = await machine(leaveCodex);
  await expect(installer.install('gemini-cli')).rejects.toThrow('needs Node.js 20');
  Object.assign(services.accounts, { demo: true });
  await expect(installer.install('codex')).rejects.toThrow('The demo does not install programs.');
  expect(ran()).toEqual([]);
});

test('a test profile without a stand-in starts no process on any way in', async () => {
  const { installer, services, addEngine } = await machine('', { npm: true, env: { TAMSEL_INSTALLER_STAND_IN: '' } });
  const spawn = vi.spyOn(services.supervisor, 'spawn').mockImplementation(() => expect.unreachable());
  const refusal = 'A test profile does not install programs.';
  addEngine();
  await expect(installer.ensure('codex')).rejects.toThrow(refusal);
  await expect(installer.install('gemini-cli')).rejects.toThrow(refusal);
  await expect(installPwsh7(services.accounts, 'win32')).rejects.toThrow(refusal);
  expect(spawn).not.toHaveBeenCalled();
});

test('automatic tries wait one minute, then two; after the one that works the plan is checked', async () => {
  const script = `[ -e "$PATH/2" ] && { ${leaveCodex}; }; [ -e "$PATH/1" ] && : > "$PATH/2"; : > "$PATH/1"`;
  const { installer, services, ran, addEngine, checkAccount } = await machine(script);
  addEngine();
  services.accounts.save(anAccount({ provider: 'codex', auth: 'cli' }));
  const runs: number[] = [];
  for (const wait of [0, minuteMs - 1, 1, 2 * minuteMs - 1, 1]) {
    services.clock.advance(wait);
    await installer.missing('codex');
    runs.push(ran().length);
  }
  expect(runs).toEqual([1, 1, 2, 2, 3]);
  expect(checkAccount).toHaveBeenCalledOnce();
});

test('on Windows scripts go through PowerShell and a bare npm shim through cmd.exe', async () => {
  const addresses = readAddresses({ TAMSEL_CLAUDE_INSTALLER: "https://example.test/it's" });
  expect(installScriptCommand('claude', addresses, 'win32')?.args.at(-1)).toMatch(
    /'https:\/\/example\.test\/it''s\.ps1'\)\)\) stable; .*claude\.exe"\)\) \{ exit 1 \}$/,
  );
  const shim = { command: 'C:\\npm.cmd', prefixArgs: [], path: 'C:\\npm.cmd' };
  expect(npmInstallCommand(shim, 'x', 'win32').command).toBe('cmd.exe');

  const { services } = await machine('exit 7', { env: { LOCALAPPDATA: tempFolder() } });
  expect(await installPwsh7(services.accounts, 'linux')).toBe(false);
  await expect(installPwsh7(services.accounts, 'win32')).rejects.toThrow(
    /code 7 and left no pwsh\.exe; [\d.]+ GB free/,
  );
});
