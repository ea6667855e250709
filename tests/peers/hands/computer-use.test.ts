import { expect, onTestFinished, test } from 'vitest';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { ComputerUse } from '../../../runtime/computer/computer-use.ts';
import { everything } from '../../../runtime/computer/sight/sight.ts';
import { callers, callMethod } from '../../support/call-method.ts';
import { testServices } from '../../support/test-services.ts';
import { playHands } from './play-hands.ts';

const cody = { key: '1.1.5', id: '1.1.5', name: 'Cody' };
const doing = { agent: 'Cody', agentId: cody.id, summary: 'Drag' };

/** The service over the real hands, and what the screen's server says is held down. */
async function playComputer() {
  const played = await playHands();
  const services = await testServices();
  const computer = new ComputerUse(services, { helper: played.hands, platform: 'linux' });
  services.computer = computer;
  const desk = await Desk.connect(played.env.DISPLAY ?? '');
  onTestFinished(() => desk.close());
  const held = async () => (await desk.ask<{ keyMask: number }>('QueryPointer', desk.root)).keyMask;
  return { ...played, services, computer, held };
}

test('an agent works as a hand would, seen by the person, and in one place of each picture', async () => {
  const { computer, services, start, windowOf, quiet } = await playComputer();
  const question = start('zenity', '--question', '--title=Sure?', '--text=Sure?');
  const window = await windowOf('Sure?');
  await quiet();
  const { text } = await computer.find({ window, name: 'Yes', role: 'button', caller: cody, sight: everything });
  const ref = /\[ref=(e\d+)\]/.exec(text)?.[1] ?? '';
  const [x = 0, y = 0, width = 0, height = 0] = computer.element(ref, cody)?.rect ?? [];
  const { origin, scale } = await computer.screenshot({ maxEdge: 640, caller: cody, sight: everything });
  const at = { x: (x + width / 2 - origin.x) / scale, y: (y + height / 2 - origin.y) / scale };
  const reached = await computer.input.click({ ...at, coords: 'screenshot', caller: cody, target: undefined });
  expect(reached.window).toBe(window);
  await expect.poll(() => question.exitCode).toBe(0);
  const shown = services.pointers.on('screen:local').map(({ actor, action }) => `${actor.name}: ${action}`);
  expect(shown).toContain('Cody: click');
  expect(await callMethod(services, 'security.apps')).toEqual([]);
});

test.each(['works', 'hangs'])('Stop lets go of what an agent drags, also when its helper %s', async (how) => {
  const { computer, services, held, quiet, pid } = await playComputer();
  await quiet();
  const drag = () =>
    computer.activity.run(doing, (signal) =>
      computer.input.drag({
        from: { x: 100, y: 100 },
        to: { x: 700, y: 500 },
        durationMs: 8000,
        caller: cody,
        target: undefined,
        signal,
      }),
    );
  const stopped = expect(drag()).rejects.toThrow('Stopped by the person');
  await expect.poll(held, { timeout: 5000 }).toBe(256);
  if (how === 'hangs') process.kill(pid() ?? 0, 'SIGSTOP');
  await callMethod(services, 'computer.stop');
  await stopped;
  await expect.poll(held, { timeout: how === 'hangs' ? 15_000 : 100 }).toBe(0);
  await expect(drag()).rejects.toThrow('Stopped by the person');
  await callMethod(services, 'computer.resume', {}, callers.phone);
  await computer.input.move({ x: 5, y: 5, caller: cody });
});

test('what lets go of everything also ends the inputs that wait behind another', async () => {
  const { hands, held, quiet } = await playComputer();
  await quiet();
  const drag = [...Array(50).keys()].flatMap((at) => [200 + at, 300, at * 20]);
  const play = () => hands.call('path', { steps: [200, 200, 0], end: 'drag', drag }, { inputMs: 1000 });
  const ended = [1, 2, 3].map(() => expect(play()).rejects.toThrow('Stopped.'));
  await expect.poll(held).toBe(256);
  await hands.call('release', {});
  await Promise.all(ended);
  await play();
  // A hand's way to the edge swings past it.
  expect(await hands.call('path', { steps: [200, 5, 0, 100, -3, 20, 5, 5, 40], end: 'none' })).toBeDefined();
  await expect(hands.call('path', { steps: [5, -1, 0], end: 'none' })).rejects.toThrow('outside every screen');
});
