import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { projectDir } from '../scripts/folders.ts';
import type { RuntimeOptions } from '../tests/support/runtime-process.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';

export async function withFolder<T>(work: (folder: string) => Promise<T> | T): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'tamsel-bench-'));
  try {
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** The built runtime on a fresh folder, for the length of `work`. */
export function withRuntime<T>(work: (runtime: RuntimeProcess) => Promise<T> | T): Promise<T> {
  return withFolder((data) => withRuntimeOn(data, work));
}

export async function withRuntimeOn<T>(
  data: string,
  work: (runtime: RuntimeProcess) => Promise<T> | T,
  options?: Pick<RuntimeOptions, 'env' | 'fake' | 'peer'>,
): Promise<T> {
  const runtime = await RuntimeProcess.start({ data, ...options });
  const died = new Promise<never>((_, reject) => {
    void runtime.exited.then((code) => {
      const text = `The runtime ended with ${code ?? 'a signal'} before the measurement did.`;
      if (!runtime.child.killed) reject(new Error(text));
    });
  });
  try {
    return await Promise.race([work(runtime), died]);
  } finally {
    await runtime.stop('SIGKILL');
  }
}

/** A baseline in a process of its own: a script that listens on loopback and prints its port. */
export async function withBareServer<T>(
  [script, ...args]: [string, ...string[]],
  work: (server: { port: number; pid: number }) => Promise<T> | T,
): Promise<T> {
  const child = spawn(process.execPath, ['--input-type=commonjs', '-e', script, ...args], { cwd: projectDir });
  try {
    return await work({ port: Number(await once(child.stdout, 'data')), pid: child.pid! });
  } finally {
    child.kill();
  }
}

export function residentMb(pid: number): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;
}
