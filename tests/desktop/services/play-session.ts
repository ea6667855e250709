import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished } from 'vitest';
import { tempFolder } from '../../support/temp-folder.ts';

/** A person's desktop of its own, with a screen and a bus, to which a test adds programs. */
export interface Session {
  env: NodeJS.ProcessEnv;
  /** Runs until the test ends. */
  start(program: string, ...args: string[]): ChildProcess;
  /** What the program says, once it has ended. */
  run(program: string, ...args: string[]): Promise<string>;
  /** Again and again, as a window takes keys only a moment after it shows. */
  pressUntil(done: Promise<unknown>, ...keys: string[]): Promise<void>;
}

export async function playSession(): Promise<Session> {
  const home = tempFolder();
  // The desktop's portal mounts something there.
  onTestFinished(() => void spawnSync('fusermount', ['-uz', join(home, 'doc')]));
  const env: NodeJS.ProcessEnv = { HOME: home, XDG_RUNTIME_DIR: home, PATH: '/usr/bin:/bin', LANG: 'C.UTF-8' };
  const start = (program: string, ...args: string[]) => {
    const child = spawn(program, args, { env, stdio: ['pipe', 'pipe', 'ignore'] });
    onTestFinished(() => void child.kill());
    return child;
  };
  const screen = start('Xvfb', '-noreset', '-displayfd', '1', '-screen', '0', '1000x700x24', '-nolisten', 'tcp');
  env.DISPLAY = `:${await firstLine(screen)}`;
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address=1'], { env, detached: true });
  // With the programs that it has started, some of which would outlive it.
  onTestFinished(() => void (bus.pid && process.kill(-bus.pid)));
  env.DBUS_SESSION_BUS_ADDRESS = await firstLine(bus);
  const run = async (program: string, ...args: string[]) => {
    const child = start(program, ...args);
    let said = '';
    child.stdout?.on('data', (chunk) => (said += chunk));
    await new Promise((resolve, reject) => child.on('error', reject).on('close', resolve));
    return said;
  };
  return {
    env,
    start,
    run,
    async pressUntil(done, ...keys) {
      let isDone = false;
      void done.finally(() => (isDone = true));
      const press = () => run('xdotool', 'key', ...keys).then(() => isDone);
      await expect.poll(press, { interval: 500 }).toBe(true);
    },
  };
}

export async function firstLine({ stdout }: ChildProcess): Promise<string> {
  if (!stdout) throw new Error('Its output goes nowhere.');
  for await (const line of createInterface({ input: stdout })) return line;
  throw new Error('The program ended without a word.');
}
