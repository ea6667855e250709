import { setTimeout as sleep } from 'node:timers/promises';
import type { Box, WindowRecord } from '../../../../common/desktop/hands.ts';
import type { UiNode } from '../../../../common/desktop/ui-node.ts';
import { errorText, OstrelError } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { appKey } from '../../../../common/security/security-settings.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import type { InputRecording, RecordedBox } from '../../../security/secrets/input-recording.ts';
import { withSecretNames } from '../../../security/secrets/tools/use-secrets.ts';
import type { Services } from '../../../services.ts';
import type { ToolContext, ToolRun } from '../../../tools/tool-context.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { computerActor } from '../../computer-actor.ts';
import { approveScreenStep } from '../../consent/approve-screen-step.ts';
import type { HelperClient } from '../../helper/helper-client.ts';
import type { RawRecording } from '../../recordings/make-recording.ts';
import { replayRecording } from '../../recordings/replay-recording.ts';
import type { ScreenNow } from '../../recordings/screen-layout.ts';
import { recordingField, recordingIdOf, storeRecording } from '../../recordings/store-recording.ts';
import { listWindows } from '../../tools/known-windows.ts';
import { screenTool } from '../../tools/screen-tool.ts';
import { enterInWindow, isSamePlace } from './enter-in-window.ts';
import { type RecorderAnswer, runRecorder } from './run-recorder.ts';

const whole = { depth: 40, maxNodes: 2000 };
const pressed = new Set([
  'button',
  'checkbox',
  'radiobutton',
  'menuitem',
  'listitem',
  'hyperlink',
  'tabitem',
  'treeitem',
  'splitbutton',
  'dataitem',
]);
const pressing = ['invoke', 'toggle', 'select', 'expand'];

/** Boxes that moved by less count as the same. */
const gridPixels = 4;

const windowField = is.integer().maybe().about('From computer.windows; default the window in front.');
const nothing = 'Nothing was recorded.';

function onWindows(why: string) {
  return { here: ({ computer }: Services) => computer.platform === 'win32', why: () => why };
}

const recordInputTool = screenTool({
  name: 'computer.record_input',
  description:
    "Records the person's own private clicks or drags in one window of this PC (a PIN pad that only takes clicks, a pattern, a signature) as a secret I never see. A red frame and bar show; the person does it and clicks ✓ (✕ discards, 90 s at most). I get the secret:// handle and the description; computer.enter_input replays it. Text secrets go with secrets.save instead.",
  fields: {
    name: is.text(120).schema({ minLength: 2 }).about('Catalog name, e.g. "Banking app PIN pad".'),
    description: is
      .lines(1500)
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

const enterInputTool = screenTool({
  name: 'computer.enter_input',
  description:
    'Enters a stored input recording (computer.record_input) in its window on this PC by its secret:// handle, once. It first checks the window – its app, its size, the buttons’ places and labels – and touches nothing if they differ (moved layout, shuffled keypad). After a try that seemed to fail the person allows the next one in Settings › Secrets.',
  fields: { secret: recordingField, window: windowField },
  does: 'sends',
  shows: 'inside',
  worksWhen: onWindows('Entering an input recording on a PC works on Windows for now. Nothing was touched.'),
  waitFor: 'screen',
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

/** What the person did, counted from the window's corner, with the elements that they pressed. */
function recordedInWindow(
  { strokes }: RecorderAnswer,
  [left, top, width, height]: Box,
  before: ScreenNow,
  after: ScreenNow | undefined,
): RawRecording {
  const clickable = before.nodes.filter((node) => node.clickable);
  const pressed: typeof clickable = [];
  const inWindow = strokes.map(({ t, d, p }) => ({
    t,
    d,
    p: p.map(([givenX, givenY, at]) => {
      const [x, y] = [Number(givenX) - left, Number(givenY) - top];
      if (x < 0 || y < 0 || x >= width || y >= height) throw outsideError();
      const node = clickable
        .filter(({ b }) => b[0] <= x && x < b[2] && b[1] <= y && y < b[3])
        .reduce<(typeof clickable)[number] | undefined>(
          (best, one) => (best && area(best.b) <= area(one.b) ? best : one),
          undefined,
        );
      if (node && !pressed.includes(node)) pressed.push(node);
      return [x, y, at, node ? pressed.indexOf(node) : -1];
    }),
  }));
  const { app = 'unknown', title } = before;
  return {
    screen: { w: width, h: height },
    app,
    ...(title && { title }),
    strokes: inWindow,
    elements: pressed.map(({ clickable: _, ...element }) => element),
    clickables: clickable.map(({ b }) => b),
    changed: after === undefined || after.app !== app || placesOf(after) !== placesOf(before),
  };
}

function area([left, top, right, bottom]: RecordedBox): number {
  return (right - left) * (bottom - top);
}

function placesOf({ nodes }: ScreenNow): string {
  const places = nodes.flatMap(({ clickable, b }) =>
    clickable ? b.map((edge) => Math.round(edge / gridPixels)).join() : [],
  );
  return places.sort().join(';');
}

function outsideError(): OstrelError {
  return new OstrelError(
    'conflict',
    'A click or drag went outside the window, so nothing was stored (a replay could not follow it there). I ask the person to record it again, inside the window.',
  );
}

type LayoutNode = ScreenNow['nodes'][number];

/** A window as recordings are compared with it; its places count from its corner. */
async function windowLayout(helper: HelperClient, window: WindowRecord, signal?: AbortSignal): Promise<ScreenNow> {
  const { rect, process, title } = window;
  const nodes = rect ? await readNodes(helper, window, signal) : [];
  const [, , w = 0, h = 0] = rect ?? [];
  return { w, h, app: process || 'unknown', title, readable: nodes.length > 0, nodes };
}

async function readNodes(helper: HelperClient, { hwnd, rect }: WindowRecord, signal?: AbortSignal) {
  try {
    const { nodes } = await helper.call('tree', { hwnd, ...whole }, { signal });
    return nodes.flatMap((node) => layoutNode(node, rect));
  } catch {
    signal?.throwIfAborted();
    return [];
  }
}

function layoutNode(
  { role, aid, name = '', rect, offscreen, patterns }: UiNode,
  frame: WindowRecord['rect'],
): LayoutNode[] {
  const [x, y, width, height] = rect ?? [0, 0, 0, 0];
  const [left = 0, top = 0] = frame ?? [];
  if (offscreen || !(width > 0 && height > 0)) return [];
  const label = name.trim();
  return [
    {
      b: [x - left, y - top, x - left + width, y - top + height],
      cls: role,
      ...(aid && { id: aid }),
      ...(label && { label }),
      clickable: pressed.has(role) || pressing.some((pattern) => patterns.includes(pattern)),
    },
  ];
}

/** The named window, or the one that most looks like the recorded one. */
function recordedWindow(open: readonly WindowRecord[], recording: InputRecording, wanted?: number): WindowRecord {
  const { app, title, screen } = recording;
  const refuse = (code: 'not_found' | 'bad_request', why: string) =>
    new OstrelError(code, `${why} Nothing was touched.`);
  const bringUp = 'I bring up the window the description names, then call again.';
  if (wanted !== undefined) {
    const named = open.find(({ hwnd }) => hwnd === wanted);
    if (!named) throw refuse('not_found', `No window with this id. ${bringUp}`);
    if (!named.app) return named;
    throw refuse(
      'bad_request',
      "That is Tamsel's own window; an input recording is entered in the window it was recorded in.",
    );
  }
  const plain = (text = '') => oneLine(text).toLowerCase();
  const ofApp = open.filter((one) => !one.app && !one.minimized && appKey(one.process) === appKey(app));
  const titled = title ? ofApp.filter((one) => plain(one.title) === plain(title)) : [];
  const candidates = titled.length > 0 ? titled : ofApp;
  const isSized = ({ rect }: WindowRecord) =>
    !!rect && Math.abs(rect[2] - screen.w) <= 2 && Math.abs(rect[3] - screen.h) <= 2;
  const found = candidates.find(({ foreground }) => foreground) ?? candidates.find(isSized) ?? candidates[0];
  if (!found) throw refuse('not_found', `No window of ${app} is open. ${bringUp}`);
  return found;
}
