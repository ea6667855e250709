import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { secondMs } from '../../../../common/time/durations.ts';
import { spawnProcess } from '../../../../machine/processes/spawn-process.ts';

const startedMs = 5 * secondMs;

/** The programs that the desktop brought. */
export class Programs {
  constructor(private readonly env: NodeJS.ProcessEnv) {}

  find(name: string): string | undefined {
    const folders = (this.env.PATH ?? '').split(':').filter(Boolean);
    return folders.map((folder) => join(folder, name)).find((path) => existsSync(path));
  }

  /** For one that opens something. It may go on as that something, as a browser does, and is then left alone. */
  async open(program: string, ...args: string[]): Promise<void> {
    const child = spawnProcess(program, args, { env: this.env, stdio: 'ignore', detached: true });
    child.unref();
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(resolve, startedMs);
      child.on('error', reject);
      child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`${program} ended with ${code}.`))));
      child.on('exit', () => clearTimeout(timer));
    });
  }

  /** What it printed but for the last line's end, and whether it ended well. The signal ends it. */
  async ask(program: string, args: string[], signal?: AbortSignal): Promise<{ said: string; ok: boolean }> {
    const child = spawnProcess(program, args, { env: this.env, stdio: ['ignore', 'pipe', 'ignore'] });
    const end = () => void child.kill();
    signal?.addEventListener('abort', end);
    const chunks: Buffer[] = [];
    child.stdout?.on('data', (chunk: Buffer) => chunks.push(chunk));
    const code = await new Promise((resolve, reject) => child.on('error', reject).on('close', resolve));
    signal?.removeEventListener('abort', end);
    return { said: Buffer.concat(chunks).toString().replace(/\n$/, ''), ok: code === 0 };
  }
}
