import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished } from 'vitest';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';

/** A screen of its own with a window manager, and the hands of a person before it. */
export async function playScreen(manager = ['openbox']) {
  // It would begin anew, and end the window manager that is just starting, when the first to ask for it has left.
  const server = spawn('Xvfb', ['-noreset', '-displayfd', '3', '-screen', '0', '1280x800x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  endWithTest(server);
  const number = await new Promise((resolve, reject) => {
    createInterface(server.stdio[3] as Readable).once('line', resolve);
    server.once('error', reject);
  });
  const env = { PATH: '/usr/bin:/bin', HOME: '/nonexistent', LANG: 'C.UTF-8', DISPLAY: `:${number}` };
  const [program = '', ...args] = manager;
  endWithTest(spawn(program, args, { env, stdio: 'ignore' }));

  const run = (program: string, ...args: string[]) => execFileSync(program, args, { env, encoding: 'utf8' }).trim();
  // It would put a frame of its own around a window that was there before it.
  await expect.poll(() => attempt(() => run('xdotool', 'get_desktop'))).toBeDefined();
  /** A search fails when any window goes while it looks at all of them. */
  const hands = (...args: string[]): string => {
    for (let left = 5; ; left--)
      try {
        return run('xdotool', ...args);
      } catch (error) {
        if (args[0] !== 'search' || left === 0 || !/BadWindow/.test(errorText(error))) throw error;
      }
  };
  /** Left, top, width and height of the app's window. */
  const place = () => {
    const text = hands('search', '--onlyvisible', '--class', '^tamsel$', 'getwindowgeometry', '--shell');
    return ['X', 'Y', 'WIDTH', 'HEIGHT'].map((name) => Number(new RegExp(`^${name}=(.*)$`, 'm').exec(text)?.[1]));
  };
  const color = (x: number, y: number) => {
    const pixel = run('import', '-window', 'root', '-crop', `1x1+${x}+${y}`, '-depth', '8', 'txt:-');
    return /#[0-9A-F]{6}/.exec(pixel)?.[0].toLowerCase() ?? '';
  };
  const point = (x: number, y: number) => hands('mousemove', `${Math.round(x)}`, `${Math.round(y)}`);
  return {
    display: env.DISPLAY,
    /** As when the person signs out. */
    end: () => void server.kill(),
    hands,
    press(x: number, y: number): void {
      point(x, y);
      hands('click', '1');
    },
    /**
     * As slowly as a person, since both programs ask each other at each step. Before the press, too: the app may run in
     * this very process, which stands still while the hands move, and has yet to hear from the page what they are on.
     */
    async drag([fromX, fromY]: [number, number], [toX, toY]: [number, number]): Promise<void> {
      const steps = 12;
      point(fromX, fromY);
      await delay(300);
      hands('mousedown', '1');
      for (let step = 1; step <= steps; step++) {
        await delay(50);
        point(fromX + ((toX - fromX) * step) / steps, fromY + ((toY - fromY) * step) / steps);
      }
      await delay(300);
      hands('mouseup', '1');
    },
    /** The title of the app's window, while it is in sight. */
    title(): string | undefined {
      return attempt(() => run('xdotool', 'search', '--onlyvisible', '--class', '^tamsel$', 'getwindowname'));
    },
    place,
    /** Of one point of the screen, such as "#202020". */
    color,
    /** Of the page's header line, and of the window's buttons in it. */
    headerColors(): string[] {
      const [left = 0, top = 0, width = 0] = place();
      return [width - 300, width - 2].map((x) => color(left + x, top + 3));
    },
  };
}

function endWithTest(child: ChildProcess): void {
  onTestFinished(() => void child.kill('SIGKILL'));
}
