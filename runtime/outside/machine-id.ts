import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { attempt } from '../../common/attempt.ts';
import { secondMs } from '../../common/time/durations.ts';
import { sha256Hex } from '../../machine/encodings.ts';
import { readFileSync } from '../../machine/files/open-file.ts';
import type { Environment } from './addresses.ts';

const run = promisify(execFile);

/**
 * Which installation of a system this is, by a hash, as the system's own id is not to be passed on. Nothing where none is told,
 * as in many containers. `OSTREL_MACHINE_ID` plays another machine.
 */
export async function machineId(env: Environment): Promise<string | undefined> {
  const id = env.OSTREL_MACHINE_ID ?? (await systemId(env).catch(() => undefined));
  return id ? sha256Hex(`Tamsel ${id}`).slice(0, 16) : undefined;
}

async function systemId(env: Environment): Promise<string | undefined> {
  if (process.platform === 'win32') {
    const reg = win32.join(env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe');
    const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography';
    return /REG_SZ\s+(\S+)/.exec(await textOf(reg, ['query', key, '/v', 'MachineGuid', '/reg:64']))?.[1];
  }
  if (process.platform === 'darwin') {
    const told = await textOf('/usr/sbin/ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice']);
    return /"IOPlatformUUID" = "([^"]+)"/.exec(told)?.[1];
  }
  const text = attempt(() => readFileSync('/etc/machine-id', 'utf8'))?.trim();
  return /^[\da-f]{32}$/.test(text ?? '') ? text : undefined;
}

async function textOf(program: string, args: string[]): Promise<string> {
  const { stdout } = await run(program, args, { timeout: 3 * secondMs, windowsHide: true });
  return stdout;
}
