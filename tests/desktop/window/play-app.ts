import { execFileSync, fork } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import type { Answer } from '../../support/answer.ts';
import { emptyEnvironment } from '../../support/empty-machine.ts';
import { tempFolder } from '../../support/temp-folder.ts';

const appProcess = fileURLToPath(new URL('app-process.ts', import.meta.url));
const plainTypescript = new URL('../../support/plain-typescript.mjs', import.meta.url).href;
type Look = 'atChat' | 'atText' | 'typed' | 'shows' | 'pressed' | 'calls' | 'hungUp';
const personToken = 'the-person-at-this-test';

interface Options {
  data?: string;
  home?: string;
  bubble?: boolean;
  env?: Record<string, string>;
  /** Another host to run on: the words before the command, and how its ports are reached from here. */
  on?: { command: string[]; reach(port: number): Promise<number> };
}

/** The desktop app on a screen, with a company of its own or one that an earlier start has left. */
export async function playApp(
  display: string,
  { data = tempFolder(), home = join(data, '.home'), bubble = false, env = {}, on }: Options = {},
) {
  const heard: [event: string, text: string][] = [];
  let looks = 0;
  const [program = '', ...before] = [...(on?.command ?? []), process.execPath];
  const child = fork(appProcess, [], {
    execPath: program,
    execArgv: [...before, '--import', plainTypescript],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    env: emptyEnvironment(home, {
      DISPLAY: display,
      TEST_COMPANY: data,
      ...(bubble && { OSTREL_TEST_BUBBLE: '1' }),
      OSTREL_FAKE_ENGINE: '1',
      OSTREL_PERSON_TOKEN: personToken,
      OSTREL_WORKSPACE: join(data, 'workspace'),
      ...env,
    }),
  });
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve));
  onTestFinished(async () => {
    const parts = descendants(child.pid ?? 0);
    for (const { pid } of [{ pid: child.pid ?? 0 }, ...parts]) attempt(() => process.kill(pid, 'SIGKILL'));
    await expect.poll(() => parts.filter(isRunning)).toEqual([]);
  });
  // A test that has run out of time may still be looking at the app.
  child.on('error', () => {});
  child.on('message', (event) => heard.push(event as [string, string]));
  await expect.poll(() => heard).toContainEqual(['started', '']);
  await expect.poll(() => existsSync(join(data, 'runtime.json'))).toBe(true);
  const reached = new Map<number, Promise<number>>();
  const reach = (port: number) => {
    if (on && !reached.has(port)) reached.set(port, on.reach(port));
    return reached.get(port) ?? port;
  };

  /** What the page says to a look, once it says something like that. */
  async function answerTo(look: 'finds' | 'felt', value: string, like: RegExp): Promise<string> {
    const number = ++looks;
    let said = '';
    const ask = () => {
      child.send({ look: [number, look, value] });
      const last = heard.findLast(([event, text]) => event === 'seen' && text.startsWith(`${number},`))?.[1];
      said = last?.slice(`${number},`.length) ?? '';
      return said;
    };
    await expect.poll(ask, { message: `${look} ${value}` }).toMatch(like);
    return said;
  }

  return {
    data,
    heard,
    ended,
    /** As the system does when it runs out of memory. */
    kill: () => void child.kill('SIGKILL'),
    /** Presses an entry of the tray's menu. */
    press: (label: string) => void child.send({ press: label }),
    /** Waits until the page is so. */
    async sees(look: Look, value: string): Promise<void> {
      const number = ++looks;
      const seen = () => {
        child.send({ look: [number, look, value] });
        return heard;
      };
      await expect.poll(seen, { message: `${look} ${value}` }).toContainEqual(['seen', `${number},true`]);
    },
    /** Chooses a file, or presses the button with this label, in the system's next dialog. */
    choose: (path: string) => void child.send({ chosen: path }),
    /** Waits until the page shows something whose name begins so, at rest and not covered. Gives the middle of it. */
    async finds(name: string): Promise<[x: number, y: number]> {
      const [x, y] = (await answerTo('finds', name, /^\d+,\d+$/)).split(',').map(Number);
      return [Number(x), Number(y)];
    },
    /** Whether the press that followed has met it: the page may have moved under the hand. */
    felt: async () => (await answerTo('felt', '', /^(found|other)$/)) === 'found',
    /** The process ids of all that the app started, whose command has the word. */
    parts: (word: string) => descendants(child.pid ?? 0).filter(({ command }) => command.includes(word)),
    log: () => readFileSync(join(data, 'logs', 'main.log'), 'utf8'),
    async call<Name extends string>(method: Name, params?: unknown): Promise<Answer<Name>> {
      const { port } = JSON.parse(readFileSync(join(data, 'runtime.json'), 'utf8'));
      const response = await fetch(`http://127.0.0.1:${await reach(port)}/rpc`, {
        method: 'POST',
        // An idle connection that is used again may just be closing.
        headers: { authorization: `Bearer ${personToken}`, 'content-type': 'application/json', connection: 'close' },
        body: JSON.stringify({ id: 1, method, params }),
      });
      const { result, error } = (await response.json()) as { result: Answer<Name>; error?: { message: string } };
      if (error) throw new Error(error.message);
      return result;
    },
  };
}

export function isRunning({ pid }: { pid: number }): boolean {
  return attempt(() => process.kill(pid, 0)) === true;
}

function descendants(of: number): { pid: number; command: string }[] {
  const all = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' }).split('\n');
  const processes = all.map((line) => {
    const [, pid, parent, command = ''] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? [];
    return { pid: Number(pid), parent: Number(parent), command };
  });
  const below = (parent: number): typeof processes =>
    processes.filter((process) => process.parent === parent).flatMap((process) => [process, ...below(process.pid)]);
  return below(of);
}
