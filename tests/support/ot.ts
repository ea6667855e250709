import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { emptyEnvironment } from './empty-machine.ts';
import type { RuntimeProcess } from './runtime-process.ts';

/** The launcher in the data folder, started by a script that names no agent. */
export function ot(
  { data }: RuntimeProcess,
  args: string[],
  input = '',
  env = {},
): Promise<{ code: unknown; said: string }> {
  return new Promise((resolve) => {
    const options = { env: emptyEnvironment(join(data, '.home'), env) };
    const child = execFile(join(data, 'bin', 'ot'), args, options, (error, stdout, stderr) =>
      resolve({ code: error?.code ?? 0, said: stdout + stderr }),
    );
    child.stdin?.on('error', () => {}).end(input);
  });
}
