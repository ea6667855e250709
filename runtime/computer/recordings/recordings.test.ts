import { expect, test } from 'vitest';
import { OstrelError } from '../../../common/errors.ts';
import { secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { Yes } from '../../security/gate/yes.ts';
import type { RecordedBox } from '../../security/secrets/input-recording.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { resultText } from '../../tools/tool-result.ts';
import { TurnReader } from '../../turns/reader/turn-reader.ts';
import { checkReplay } from './check-replay.ts';
import type { RawRecording } from './make-recording.ts';
import { makeRecording } from './make-recording.ts';
import { type ReplayDevice, replayRecording } from './replay-recording.ts';
import { replayTimeline } from './replay-timeline.ts';
import type { ScreenNow } from './screen-layout.ts';
import { storeRecording } from './store-recording.ts';

const size = { w: 300, h: 400 };
const origin = { surface: 'windows', device: 'pc', at: 1, agent: 'Mara' } as const;

/** A keypad with the digits 1 to 9 in this order. */
function keys(digits = '123456789', { dx = 0, dy = 0 } = {}) {
  return [...digits].map((label, index) => {
    const [left, top] = [20 + (index % 3) * 90 + dx, 40 + Math.floor(index / 3) * 90 + dy];
    return { b: [left, top, left + 80, top + 80] as RecordedBox, cls: 'button', label, clickable: true };
  });
}

function shown(nodes: ScreenNow['nodes'] = keys(), more: Partial<ScreenNow> = {}): ScreenNow {
  return { ...size, app: 'bank.exe', title: 'Sign in', readable: true, nodes, ...more };
}

/** The person pressed 1 and 9. */
function pressed(more: Partial<RawRecording> = {}): RawRecording {
  const pad = keys();
  return {
    screen: size,
    app: 'bank.exe',
    title: 'Sign in',
    strokes: [
      { t: 0, d: 100, p: [[60, 80, 0, 0]] },
      { t: 20_000, d: 100, p: [[240, 260, 0, 1]] },
    ],
    elements: [0, 8].flatMap((index) => pad[index] ?? []),
    clickables: pad.map(({ b }) => b),
    changed: true,
    ...more,
  };
}

test.each<[string, ScreenNow, object]>([
  ['the same screen', shown(), { ok: true, moved: false }],
  ['all keys moved together', shown(keys(undefined, { dx: 4, dy: 30 })), { ok: true, moved: true }],
  ['a keypad that shuffles its keys', shown(keys('987654321')), { code: 'shuffled' }],
  ['a dialog over the keypad', shown(keys().slice(0, 3)), { code: 'layout' }],
  ['only the pressed key is gone', shown(keys().slice(0, 8)), { code: 'missing' }],
  ['another program in front', shown(keys(), { app: 'mail.exe' }), { code: 'app' }],
  ['a wider window', shown(keys(), { w: 303 }), { code: 'size', reason: expect.stringContaining('Resize the window') }],
  ['a window that tells nothing', shown([], { readable: false }), { code: 'unreadable' }],
])('a recording is entered only where it was made: %s', (_name, now, expected) => {
  expect(checkReplay(makeRecording(pressed(), origin), now)).toMatchObject(expected);
});

test('each point goes onto its key, and long pauses are shortened', () => {
  const recording = makeRecording(pressed(), origin);
  expect(replayTimeline(recording.strokes)).toEqual([0, 1600]);
  expect(checkReplay(recording, shown(keys(undefined, { dy: 30 })))).toMatchObject({
    strokes: [{ points: [{ x: 60, y: 110 }] }, { points: [{ x: 240, y: 290 }] }],
  });
});

test.each([
  ['65 touches', { strokes: Array.from({ length: 65 }, () => ({ t: 0, d: 1, p: [[1, 1, 0]] })) }, 'at most 64'],
  ['no touch with a place', { strokes: [{ t: 0, d: 1, p: [[NaN, 1, 0]] }] }, 'holds no touch'],
  ['a press of 16 s', { strokes: [{ t: 0, d: 16_000, p: [[1, 1, 0]] }] }, 'longer than 15 s'],
])('what could never be entered again is not stored: %s', (_name, raw, text) => {
  expect(() => makeRecording(pressed(raw), origin)).toThrow(text);
});

test('a window with thousands of equal boxes does not hold up everything else', () => {
  const grid = Array.from({ length: 2000 }, (_, index): RecordedBox => {
    const [left, top] = [(index % 50) * 20, Math.floor(index / 50) * 20];
    return [left, top, left + 18, top + 18];
  });
  const screen = { w: 1000, h: 800 };
  const recording = makeRecording(pressed({ screen, clickables: grid }), origin);
  const nodes = grid.map((b) => ({ b: b.map((edge) => edge + 8) as RecordedBox, clickable: true }));
  expect(checkReplay(recording, { ...shown(nodes), ...screen })).toMatchObject({ code: 'missing' });
});

/** A PC with the keypad, on which the test says what entering does. */
async function keypadPc(enter: () => void | Promise<void>) {
  const { services, mara, chat } = await testCompany();
  const { turn } = toolsOf(services, mara, { conversationId: chat([mara]) });
  const context: ToolRun = {
    ...turn,
    services,
    callId: 'call',
    yes: Yes.to(mara),
    reader: new TurnReader(services, mara, turn.runId),
  };
  const given = { name: 'Bank PIN', description: 'The number pad of the bank.' };
  const on = { surface: 'windows', device: 'pc', deviceName: 'Desk' } as const;
  const made = await storeRecording(context, pressed(), on, given);
  const id = secretIdOf((made.structured as { secret: string }).secret) ?? '';
  let now = shown();
  const device: ReplayDevice = {
    surface: 'windows',
    device: 'pc',
    name: 'Desk',
    screen: async () => now,
    enter: async () => enter(),
    pause: async () => {},
  };
  return {
    services,
    made,
    id,
    replay: async () => resultText(await replayRecording(context, id, device)),
    show: (next: ScreenNow) => {
      now = next;
    },
  };
}

test('a recording is entered once; after a try that seems to have failed the person must allow the next', async () => {
  let entered = 0;
  const pc = await keypadPc(() => {
    entered += 1;
  });
  expect(resultText(pc.made)).toContain('9 of them the same size, in 3 columns × 3 rows');
  expect(await pc.replay()).toContain('probably did not work');
  expect(await pc.replay()).toContain('the person allows one more try first');
  await pc.services.secrets.inputLog(pc.id, true);
  expect(await pc.replay()).toContain('probably did not work');
  expect(entered).toBe(2);
});

test('a recording that was cut off by the end of the app waits for the person, too', async () => {
  const pc = await keypadPc(() => new Promise(() => {}));
  void pc.replay();
  await expect.poll(async () => (await pc.services.secrets.inputLog(pc.id)).status).toBe('check');
});

test.each([
  ['before anything was pressed', 'conflict', 'The person moved the mouse. Nothing was touched.', 'ready'],
  ['half-way', 'timeout', 'The computer did not finish the step in time.', 'check'],
] as const)('a replay that stops %s', async (_name, code, message, status) => {
  const pc = await keypadPc(() => {
    throw new OstrelError(code, message);
  });
  expect(await pc.replay()).toContain(message.replace(/\.$/, ''));
  expect((await pc.services.secrets.inputLog(pc.id)).status).toBe(status);
});

test('a recording that the person deletes while it is entered stays deleted', async () => {
  const pc = await keypadPc(() => pc.services.secrets.remove(pc.id));
  await pc.replay();
  expect(pc.services.secrets.find(pc.id)).toBeUndefined();
});
