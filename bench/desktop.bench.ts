import { type ChildProcess, spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Desk } from '../desktop/platform/x11/desk.ts';
import { distDir } from '../scripts/folders.ts';
import { emptyEnvironment } from '../tests/support/empty-machine.ts';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { report } from './measure.ts';
import { memoryOf, processFamily } from './process-family.ts';
import { withFolder } from './with-runtime.ts';

const size = { width: 1280, height: 800 };
const restMs = 60_000;
const mostMs = 60_000;
const stillMs = 3000;

interface Seen {
  ms: number;
  memory: number;
  cpu: number;
}

/** The app from its click, beside a bare Chromium window that shows the same page of a company that runs already. */
export async function run(): Promise<void> {
  await withFolder(async (folder) => {
    const display = `:${100 + (process.pid % 400)}`;
    const screen = spawn('Xvfb', [display, '-screen', '0', `${size.width}x${size.height}x24`], { stdio: 'ignore' });
    await sleep(1000);
    const desk = await Desk.connect(display);
    try {
      const data = join(folder, 'company');
      const env = emptyEnvironment(join(folder, 'home'), { DISPLAY: display, LANG: 'en_US.UTF-8' });
      await RuntimeProcess.start({ data }).then(async (runtime) => {
        await runtime.call('settings.update', { onboarding: { completed: true, step: 'done' } });
        await runtime.stop();
      });

      const appEnv = { ...env, OSTREL_TEST_DATA: data, OSTREL_FAKE_ENGINE: '1' };
      const app = () =>
        spawn(process.execPath, [join(distDir, 'desktop', 'desktop.js')], { env: appEnv, stdio: 'ignore' });
      await seen(desk, app, 0);
      const ours = await seen(desk, app);

      const runtime = await RuntimeProcess.start({ data });
      const profile = (name: string) => [
        `--user-data-dir=${join(folder, name)}`,
        '--no-first-run',
        '--no-sandbox',
        '--test-type',
      ];
      const address = `--app=${runtime.url}/#token=${runtime.token}`;
      const bare = () =>
        spawn('chromium', [...profile('bare'), '--disable-background-networking', '--password-store=basic', address], {
          env,
          stdio: 'ignore',
        });
      await seen(desk, bare, 0);
      const beside = await seen(desk, bare);
      const served = memoryOf([runtime.child.pid ?? 0]);
      await runtime.stop();

      const baseline = 'bare Chromium window';
      report(
        'ms',
        { label: 'from the click to the whole page', value: ours.ms },
        { label: baseline, value: beside.ms },
      );
      const both = `${baseline} and runtime`;
      report('MB', { label: 'memory', value: ours.memory }, { label: both, value: beside.memory + served });
      report('ms', { label: 'CPU of a minute at rest', value: ours.cpu }, { label: baseline, value: beside.cpu });
    } finally {
      desk.close();
      screen.kill();
    }
  });
}

/** Starts it, waits until what the screen shows no longer changes, and says when it first looked like that. */
async function seen(desk: Desk, start: () => ChildProcess, rest = restMs): Promise<Seen> {
  const began = performance.now();
  const child = start();
  const looks: { at: number; pixels: Buffer }[] = [];
  for (;;) {
    const pixels = await picture(desk);
    const at = performance.now() - began;
    const last = looks.at(-1);
    if (!last || differs(last.pixels, pixels)) looks.push({ at, pixels });
    else if (looks.length > 1 && at - last.at > stillMs) break;
    if (at > mostMs) throw new Error('The screen never came to rest.');
    await sleep(20);
  }
  const pids = processFamily(child.pid ?? 0);
  const before = cpuMsOf(pids);
  await sleep(rest);
  const result = { ms: looks.at(-1)?.at ?? 0, memory: memoryOf(pids), cpu: cpuMsOf(pids) - before };
  child.kill('SIGTERM');
  await new Promise((resolve) => child.once('exit', resolve));
  await sleep(1000);
  return result;
}

async function picture(desk: Desk): Promise<Buffer> {
  const { width, height } = size;
  const { data } = await desk.ask<{ data: Buffer }>('GetImage', 2, desk.root, 0, 0, width, height, 0xffffffff);
  return data;
}

/** A blinking cursor is no change. */
function differs(one: Buffer, other: Buffer): boolean {
  let count = 0;
  for (let at = 0; at < one.length; at += 4 * 7) if (one[at] !== other[at] && ++count > 20) return true;
  return false;
}

function cpuMsOf(pids: number[]): number {
  const running = new Set(readdirSync('/proc'));
  const ticks = pids
    .filter((pid) => running.has(String(pid)))
    .map((pid) => {
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? [];
      return Number(fields[11]) + Number(fields[12]);
    });
  return ticks.reduce((sum, one) => sum + one, 0) * 10;
}
