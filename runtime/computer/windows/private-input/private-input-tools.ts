import { setTimeout as sleep } from 'node:timers/promises';
import type { WindowRecord } from '../../../../common/desktop/hands.ts';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { withSecretNames } from '../../../security/secrets/tools/use-secrets.ts';
import type { Services } from '../../../services.ts';
import type { ToolContext, ToolRun } from '../../../tools/tool-context.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { computerActor } from '../../computer-actor.ts';
import { approveScreenStep } from '../../consent/approve-screen-step.ts';
import { replayRecording } from '../../recordings/replay-recording.ts';
import { recordingField, recordingIdOf, storeRecording } from '../../recordings/store-recording.ts';
import { listWindows } from '../../tools/known-windows.ts';
import { screenTool } from '../../tools/screen-tool.ts';
import { enterInWindow, isSamePlace } from './enter-in-window.ts';
import { recordedInWindow } from './recorded-in-window.ts';
import { recordedWindow } from './recorded-window.ts';
import { runRecorder } from './run-recorder.ts';
import { windowLayout } from './window-layout.ts';

const windowField = is.integer().maybe().about('From computer.windows; default the window in front.');
const nothing = 'Nothing was recorded.';

function onWindows(why: string) {
  return { here: ({ computer }: Services) => computer.platform === 'win32', why: () => why };
}

export const recordInputTool = screenTool({
  name: 'computer.record_input',
  description:
    "Records the person's own private clicks or drags in one window of this PC (a PIN pad that only takes clicks, a pattern, a signature) as a secret I never see. A red frame and bar show; the person does it and clicks ✓ (✕ discards, 90 s at most). I get the secret:// handle and the description; computer.enter_input replays it. Text secrets go with secrets.save instead.",
  fields: {
    name: is.text(120).schema({ minLength: 2 }).about('Catalog name, e.g. "Banking app PIN pad".'),
    description: is
      .text(1500, { multiline: true })
      .schema({ minLength: 10 })
      .about(
        'The app or window and its layout in words, so a later replay finds the same window ("Bank app sign-in window, 3×4 number pad in the middle"). Never the input itself.',
      ),
    window: windowField,
  },
  does: 'sends',
  shows: 'inside',
  worksWhen: onWindows(`Recording a private input on a PC works on Windows for now. ${nothing}`),
  windows: ({ window }) => [window],
  summary: ({ name }) => `Record a private input on this PC as "${firstChars(name, 60)}"`,
  async run({ window: wanted, ...named }, context) {
    const { services, signal, status } = context;
    const { computer } = services;
    const window = (await listWindows(context)).find(({ hwnd, foreground }) =>
      wanted === undefined ? foreground : hwnd === wanted,
    );
    if (!window) {
      const why =
        wanted === undefined ? 'No window is in front.' : 'No window with this id (computer.windows lists them).';
      return errorResult(
        `${why} ${nothing}${wanted === undefined ? ' I bring up the window first or name it with window.' : ''}`,
      );
    }
    if (window.app) {
      return errorResult(
        `That is Tamsel's own window. I bring up the window the input belongs to first, or name it with window. ${nothing}`,
      );
    }
    const { rect } = window;
    if (!rect || window.minimized) {
      return errorResult(`That window is minimized. I bring it up first (computer.act focus_window). ${nothing}`);
    }
    const before = await windowLayout(computer.helper, window, signal);
    status('recording on this PC – the person does it now');
    const answer = await runRecorder(services, { ...window, rect }, { caller: computerActor(context), signal });
    if (answer.result !== 'done') return errorResult(whyNotRecorded(answer.result, answer.message));
    const now = (await listWindows(context)).find(({ hwnd }) => hwnd === window.hwnd);
    if (now && !isSamePlace(now.rect, rect)) {
      return errorResult(
        'The window moved or changed its size during the recording, so nothing was stored. It stays where it is while the person records again.',
      );
    }
    const after = now && (await windowLayout(computer.helper, now, signal));
    const raw = recordedInWindow(answer, rect, before, after);
    const { id, name } = thisPc(context);
    return storeRecording(context, raw, { surface: 'windows', device: id, deviceName: name }, named);
  },
});

export const enterInputTool = screenTool({
  name: 'computer.enter_input',
  description:
    'Enters a stored input recording (computer.record_input) in its window on this PC by its secret:// handle, once. It first checks the window – its app, its size, the buttons’ places and labels – and touches nothing if they differ (moved layout, shuffled keypad). After a try that seemed to fail the person allows the next one in Settings › Secrets.',
  fields: { secret: recordingField, window: windowField },
  does: 'sends',
  shows: 'inside',
  worksWhen: onWindows('Entering an input recording on a PC works on Windows for now. Nothing was touched.'),
  waitsOn: 'screen',
  windows: ({ window }) => [window],
  summary: ({ secret }, context) =>
    withSecretNames(
      context,
      'Enter a stored input recording on this PC',
      [secret],
      'entered in its window, never shown',
    ),
  async run({ secret, window: wanted }, context) {
    const { computer } = context.services;
    const id = recordingIdOf(context, secret);
    context.status('checking the window');
    const asking = { caller: computerActor(context), signal: context.signal };
    const { id: device, name } = thisPc(context);
    let window: WindowRecord | undefined;
    return replayRecording(context, id, {
      surface: 'windows',
      device,
      name,
      pause: (ms) => sleep(ms, undefined, { signal: context.signal }),
      async screen(recording) {
        const open = await listWindows(context);
        const known = window?.hwnd;
        window =
          known === undefined ? recordedWindow(open, recording, wanted) : open.find(({ hwnd }) => hwnd === known);
        if (!window) return { w: 0, h: 0, app: '(closed)', readable: false, nodes: [] };
        return windowLayout(computer.helper, window, asking.signal);
      },
      async enter(strokes) {
        if (!window) return;
        await approveEntry(context, window);
        await enterInWindow(computer, window, strokes, asking);
      },
    });
  },
});

/** A PIN may be the last step of a payment. */
async function approveEntry(context: ToolRun, { rect: [x, y, width, height] = [0, 0, 0, 0] }: WindowRecord) {
  const at = { x: x + width / 2, y: y + height / 2 };
  await approveScreenStep(context, { action: 'click', at, confirms: true }).catch((error) => {
    throw new OstrelError('conflict', `Nothing was touched. ${errorText(error)}`);
  });
}

function whyNotRecorded(result: string, message = result): string {
  if (result === 'cancelled') return `The person clicked ✕ (or the task stopped). ${nothing}`;
  if (result === 'timeout')
    return `No ✓ within 90 s. ${nothing.replace(/\.$/, ';')} I ask the person once more only if they still want it.`;
  return `The recorder could not run on this PC (${message}). ${nothing}`;
}

function thisPc({ services }: ToolContext): { id: string; name: string } {
  const { id = 'this-pc', name } = services.pcs.self() ?? {};
  return { id, name: name || 'this PC' };
}

export const privateInputTools = [recordInputTool, enterInputTool];
