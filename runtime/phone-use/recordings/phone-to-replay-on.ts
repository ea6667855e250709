import { setTimeout as sleep } from 'node:timers/promises';
import { secondMs } from '../../../common/time/durations.ts';
import { checkReplay } from '../../computer/recordings/check-replay.ts';
import type { ReplayDevice } from '../../computer/recordings/replay-recording.ts';
import type { ScreenNow } from '../../computer/recordings/screen-layout.ts';
import type { InputRecording } from '../../security/secrets/input-recording.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { PhoneNode, PhoneTree } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';

const wakeMs = 600;
const keypadMs = 5 * secondMs;
const lookEveryMs = 500;

/** A phone that a recording of the person's touches can be entered on. */
export async function phoneToReplayOn(context: ToolContext, wanted?: string): Promise<ReplayDevice> {
  const { services, signal, status } = context;
  const { phoneUse } = services;
  const options = stepOptions(context);
  const { serial } = await phoneUse.state(wanted, options);
  const model = (await phoneUse.devices()).find((device) => device.serial === serial)?.model;
  const pause = (ms: number) => sleep(ms, undefined, { signal });

  const screen = async ({ screen: { w, h } }: InputRecording): Promise<ScreenNow> => {
    const { locked, front } = await phoneUse.state(serial, options);
    const tree = await phoneUse.uiTree(serial, options).catch(() => undefined);
    const size = tree?.screen ?? { width: w, height: h };
    const nodes = tree ? elementsOf(tree) : [];
    return { w: size.width, h: size.height, app: front?.pkg, locked, readable: nodes.length > 0, nodes };
  };

  return {
    surface: 'android',
    device: serial,
    name: model ?? serial,
    screen,
    pause,
    async enter(strokes, { locked, app, screen: { w, h, rotation } }) {
      const place = locked ? { locked: true } : { pkg: app, locked: false };
      await phoneUse.enter(serial, { strokes, expect: { ...place, width: w, height: h, rotation } }, options);
    },
    async approve(label) {
      status('asking the person on the phone');
      const question = `One more try of "${label.slice(0, 60)}"? The last one did not seem to work.`;
      return (await phoneUse.say(serial, question, ['✓'], options)).answer === 'yes';
    },
    async prepare(recording) {
      const state = await phoneUse.state(serial, options);
      if (!recording.locked) {
        return state.interactive
          ? undefined
          : 'the phone screen is off. The person turns it on, or phone.key wakeup lights it (the lock stays), then I call again.';
      }
      if (state.interactive && !state.locked) return undefined;
      const isReady = async () => checkReplay(recording, await screen(recording));
      if (!state.interactive) {
        await phoneUse.key(serial, 'wakeup', options);
        await pause(wakeMs);
      }
      let check = await isReady();
      if (check.ok) return undefined;
      const { w, h } = recording.screen;
      const swipe = { from: { x: w / 2, y: h * 0.8 }, to: { x: w / 2, y: h * 0.3 }, durationMs: 300 };
      await phoneUse.swipe(serial, swipe, options);
      for (let waited = 0; waited < keypadMs && !check.ok; waited += lookEveryMs) {
        await pause(lookEveryMs);
        check = await isReady();
      }
      const isHidden = !check.ok && (check.code === 'unreadable' || check.code === 'layout');
      return isHidden ? 'the lock screen did not show the keypad within 5 s.' : undefined;
    },
  };
}

/** A key without words of its own is called by what stands on it. */
export function elementsOf({ nodes }: PhoneTree): ScreenNow['nodes'] {
  return nodes.flatMap((node) => {
    const { bounds, cls, id, clickable } = node;
    if (!bounds) return [];
    const label = wordsOf(node) || (clickable ? wordsWithin(nodes, node) : '');
    return [{ b: bounds, cls, id, clickable, ...(label && { label }) }];
  });
}

function wordsWithin(nodes: readonly PhoneNode[], { index, depth }: PhoneNode): string {
  for (const node of nodes.slice(index + 1)) {
    if (node.depth <= depth) return '';
    const words = wordsOf(node);
    if (words) return words;
  }
  return '';
}

function wordsOf({ text, desc }: PhoneNode): string {
  return (text || desc || '').trim();
}
