import { setTimeout as sleep } from 'node:timers/promises';
import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { checkReplay } from '../../computer/recordings/check-replay.ts';
import { type ReplayDevice, replayRecording } from '../../computer/recordings/replay-recording.ts';
import type { ScreenNow } from '../../computer/recordings/screen-layout.ts';
import { recordingField, recordingIdOf, storeRecording } from '../../computer/recordings/store-recording.ts';
import type { InputRecording } from '../../security/secrets/input-recording.ts';
import { withSecretNames } from '../../security/secrets/tools/use-secrets.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { approvePhoneStep } from '../consent/approve-phone-step.ts';
import { blockingNote, type PhoneNode, type PhoneTree } from '../phone-records.ts';
import { stepOptions } from '../step-options.ts';
import { ofPhone, phoneEffect, serialField } from '../tools/tool-parts.ts';

const nothing = 'Nothing was recorded';
const wakeMs = 600;
const keypadMs = 5 * secondMs;
const lookEveryMs = 500;

export const recordPhoneInputTool = defineTool({
  name: 'phone.record_input',
  description:
    "Records the person's own private taps or swipes on the phone (a lock pattern, a PIN keypad, a drawing) as a secret I never see. A small red bar shows; the person gets the screen in front of them (an unlock code: phone locked first), taps Start (90 s), enters it, taps Stop (fresh 90 s; ↺ redoes, not on the lock screen; ✕ discards). Only Start to Stop is recorded. I get the secret:// handle and a description; phone.enter_input replays it, waking and swiping up itself. Text secrets: secrets.save.",
  fields: {
    name: is.text(120).schema({ minLength: 2 }).about('Catalog name, e.g. "S9 unlock pattern".'),
    description: is
      .lines(1500)
      .schema({ minLength: 10 })
      .about(
        'The app or screen and its layout in words, so a later replay finds the same screen ("Lock screen of the S9, 3×3 pattern dots in the lower half"). Never the input itself.',
      ),
    serial: serialField,
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  requires: 'device',
  describe: ({ name }, context) =>
    phoneEffect(`Record a private input on the phone as "${firstChars(name, 60)}"`, context),
  async run({ serial: wanted, ...named }, context) {
    const { services, signal, status } = context;
    status('recording on the phone – the person does it now');
    try {
      const { serial: device, ...raw } = await services.phoneUse.record(wanted, stepOptions(context));
      const model = (await services.phoneUse.devices()).find(({ serial }) => serial === device)?.model;
      const on = { surface: 'android', device, model, deviceName: model ?? device } as const;
      return await storeRecording(context, raw, on, named);
    } catch (error) {
      const why = whyNotRecorded(error, signal.aborted);
      if (!why) throw error;
      return errorResult(why);
    }
  },
});

export const enterPhoneInputTool = defineTool({
  name: 'phone.enter_input',
  description:
    "Enters a stored input recording (phone.record_input) on the phone by its secret:// handle, once. It first checks that the phone shows the recorded screen – size, app, the buttons' places and labels – and touches nothing if they differ (moved layout, shuffled keypad). After a try that seemed to fail the next one needs the person's ✓ in the bubble.",
  fields: { secret: recordingField, serial: serialField },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  requires: 'device',
  waitFor: 'phone',
  describe: ({ secret }, context) => {
    const summary = 'Enter a stored input recording on the phone';
    return phoneEffect(withSecretNames(context, summary, [secret], 'entered on the phone, never shown'), context);
  },
  async run({ secret, serial: wanted }, context) {
    const id = recordingIdOf(context, secret);
    context.status('checking the phone screen');
    const serial = await context.services.phoneUse.meant(wanted);
    const state = await context.services.phoneUse.state(serial, stepOptions(context));
    // What stands on a lock screen is nobody's order.
    if (!blockingNote(state)) {
      await approvePhoneStep(context, { action: 'click', serial, at: { x: 1, y: 1 }, confirms: true });
    }
    return replayRecording(context, id, await phoneToReplayOn(context, serial));
  },
});

/** A phone that a recording of the person's touches can be entered on. */
async function phoneToReplayOn(context: ToolContext, wanted?: string): Promise<ReplayDevice> {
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
function elementsOf({ nodes }: PhoneTree): ScreenNow['nodes'] {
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

/** What an agent reads when the person's input was not recorded; nothing for a failure that says enough itself. */
function whyNotRecorded(error: unknown, isStopped: boolean): string | undefined {
  if (isStopped) {
    return `My task stopped while the person was recording (a new message or another call ended it), not the person. ${nothing}.`;
  }
  if (!(error instanceof OstrelError)) return undefined;
  const message = firstChars(error.message, 300);
  switch (error.code) {
    case 'cancelled':
      if (/tapped ✕/.test(message)) return `The person tapped ✕. ${nothing}.`;
      if (/^cancelled\.?$/i.test(message)) {
        return `The recording was stopped by the task or the link, not by the person. ${nothing}.`;
      }
      return `${message} ${nothing}.`;
    case 'timeout': {
      const [why = 'No Start or Stop within 90 s.'] = /No (?:Start|Stop) within \d+ s\./.exec(message) ?? [];
      return `${why} ${nothing}; I ask the person once more only if they still want it.`;
    }
    case 'conflict':
      return `${message} I tell the person in one line; nothing was stored.`;
    default:
      return undefined;
  }
}
