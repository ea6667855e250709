import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { OstrelError } from '../../common/errors.ts';
import type { CallerScope } from '../../common/rpc.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { testServices } from '../../tests/support/test-services.ts';
import { showToPeer } from '../devices/tools/show-to-peer.ts';
import type { Services } from '../services.ts';
import { ComputerUse } from './computer-use.ts';
import { ScriptedHelper } from './scripted-helper.test-support.ts';
import { whyNotFree } from './sharing/not-free.ts';
import { everything } from './sight/sight.ts';

const cody = { key: '1.1.5', id: '1.1.5', name: 'Cody' };
const vera = { key: '1.1.6', id: '1.1.6', name: 'Vera' };
const doing = { agent: 'Cody', agentId: cody.id, summary: 'Click at 3,4' };

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

async function desktop(answers?: ConstructorParameters<typeof ScriptedHelper>[0]) {
  const services = await testServices();
  const helper = new ScriptedHelper(answers);
  const restart = () => (services.computer = new ComputerUse(services, { helper, platform: 'linux' }));
  return { services, helper, restart, computer: restart() };
}

function stateOf(services: Services) {
  return callMethod(services, 'computer.activity');
}

test('Stop from the phone ends what runs, looks too, and holds over a restart until the person resumes', async () => {
  const { services, helper, computer, restart } = await desktop({ release: undefined });
  const told: object[] = [];
  services.bus.on('computer.activity', (state) => told.push(state));
  delete helper.answers.type;
  delete helper.answers.tree;
  const look = computer.activity.run(doing, (signal) => computer.uiTree({ caller: cody, sight: everything, signal }));
  const typing = computer.activity.run(doing, (signal) =>
    computer.input.type('Grüße', { caller: cody, target: undefined, signal }),
  );
  await vi.waitFor(() => expect(helper.ops).toContain('type'));

  const refused = 'Stopped by the person: computer use on this PC is paused until they press Resume.';
  const ends = [look, typing].map((work) => expect(work).rejects.toThrow(refused));
  await callMethod(services, 'computer.stop', {}, callers.phone);
  await Promise.all(ends);
  expect(helper.ops.at(-1)).toBe('release');
  expect(told.at(-1)).toMatchObject({ active: false, stopped: true, stoppedFrom: 'a phone' });
  const { length } = told;
  await callMethod(services, 'computer.stop');
  expect(told).toHaveLength(length);

  const again = restart();
  expect(await stateOf(services)).toMatchObject({ stopped: true, stoppedFrom: 'a phone' });
  await expect(again.activity.run(doing, async () => again.windows())).rejects.toThrow(refused);
  await expect(again.input.click({ x: 1, y: 1, caller: cody, target: undefined })).rejects.toThrow(refused);
  await expect(callMethod(services, 'computer.preview', {}, callers.agent(cody.id))).rejects.toThrow(refused);
  await expect(callMethod(services, 'computer.preview', { forAgents: true })).rejects.toThrow(refused);
  await expect(callMethod(services, 'computer.resume', {}, callers.agent(cody.id))).rejects.toThrow(
    /themselves|person/,
  );
  await callMethod(services, 'computer.resume');
  await again.activity.run(doing, async () => again.windows());
  expect(restart().activity.stopped).toBe(false);
});

test('the person sees who is at the screen, not more often than each second, and for a while after', async () => {
  const { services, computer } = await desktop();
  const told: (string | undefined)[] = [];
  services.bus.on('computer.activity', ({ active, summary }) => told.push(active ? summary : 'rests'));
  for (const summary of ['one', 'two', 'three']) await computer.activity.run({ ...doing, summary }, async () => {});
  expect(told).toEqual(['one']);
  vi.advanceTimersByTime(1000);
  expect(told).toEqual(['one', 'three']);
  vi.advanceTimersByTime(8000);
  await computer.activity.run({ ...doing, summary: 'four' }, async () => {});
  vi.advanceTimersByTime(9000);
  expect(told.at(-1)).toBe('four');
  vi.advanceTimersByTime(2000);
  expect(told.at(-1)).toBe('rests');
});

test('two agents share one mouse in turn', async () => {
  const { computer } = await desktop();
  const click = (caller: typeof cody) =>
    computer.input.click({ x: 5, y: 5, motion: 'instant', caller, target: undefined });
  await click(cody);
  vi.advanceTimersByTime(5000);
  const refusal = await click(vera).catch((error) => error);
  expect(refusal).toMatchObject({ code: 'conflict', retryAfterMs: 3000 });
  expect(refusal.message).toMatch(
    /^Cody \(agent\) is using the mouse and keyboard on this PC right now \(in "Calc"\) – use/,
  );
  expect(whyNotFree(refusal)).toBe('Cody is using the mouse and keyboard');
  await click(cody);
  vi.advanceTimersByTime(8001);
  expect(await click(vera)).toEqual({ x: 5, y: 5, window: 7, shared: 'Cody (agent) worked in this window 8 s ago.' });
});

const persons: [seen: object, refusal: string | undefined][] = [
  [{ idleMs: 500 }, 'The person is using the computer – retrying later.'],
  [{ idleMs: 2500 }, undefined],
  [{ idleMs: 500, injectedAgoMs: 600 }, undefined],
  [{ idleMs: 500, injectedAgoMs: 700 }, 'The person is using the computer – retrying later.'],
  [{ idleUnknown: true }, 'This PC cannot tell whether the person is using it'],
];

test.each(persons)('with %j seen of the person, a click hears %s', async (seen, refusal) => {
  const { helper, computer } = await desktop({ presence: seen });
  const click = computer.input.click({ x: 5, y: 5, caller: cody, target: undefined });
  if (!refusal) {
    await expect(click).resolves.toMatchObject({ window: 7 });
    return;
  }
  await expect(click).rejects.toThrow(refusal);
  expect(helper.ops).not.toContain('path');
});

test('a touch in the midst of a scroll says how far it came', async () => {
  const touched = new OstrelError('conflict', 'x', {
    details: { humanActive: true, wheel: { turned: 2, planned: 5 } },
  });
  const { computer } = await desktop({ path: () => Promise.reject(touched) });
  const scroll = computer.input.scroll({ at: { x: 5, y: 5 }, dy: 5, caller: cody });
  await expect(scroll).rejects.toThrow('the scroll stopped after 2 of 5 wheel notches, which stay scrolled');
});

test('a point of the last picture becomes a point of the screen', async () => {
  const picture = { data: '', mime: 'image/jpeg', width: 1600, height: 900, x: 1920, y: 0, srcWidth: 3840 } as const;
  const { computer, helper } = await desktop({ screenshot: picture });
  const click = () =>
    computer.input.click({ x: 100, y: 50, coords: 'screenshot', motion: 'instant', caller: cody, target: undefined });
  await computer.preview({});
  await expect(click()).rejects.toThrow('No screenshot yet');
  await computer.screenshot({ caller: cody, sight: everything });
  expect(await click()).toMatchObject({ x: 2160, y: 120 });
  expect(helper.calls.at(-1)).toMatchObject({ op: 'click', args: { x: 2160, y: 120, button: 'left', count: 1 } });
});

test('while the person records a private input no agent looks, but they do', async () => {
  const picture = { data: 'AA==', mime: 'image/jpeg', width: 1, height: 1, x: 0, y: 0 } as const;
  const { services, computer } = await desktop({ screenshot: picture });
  computer.recording = true;
  const looks = [
    computer.screenshot({ caller: cody, sight: everything }),
    computer.uiTree({ caller: cody, sight: everything }),
    computer.find({ name: 'OK', caller: cody, sight: everything }),
  ];
  for (const look of looks) await expect(look).rejects.toThrow('The person is recording a private input');
  expect(await computer.focused({ caller: cody, sight: everything })).toBeUndefined();
  expect(await callMethod(services, 'computer.preview')).toMatchObject({ dataUrl: 'data:image/jpeg;base64,AA==' });
});

test('from another company this PC shows its screen only as its person lets it', async () => {
  const picture = { data: 'AA==', mime: 'image/jpeg', width: 1, height: 1, x: 0, y: 0 } as const;
  const { services, helper } = await desktop({ screenshot: picture });
  const look = () => showToPeer(services, { display: 17 }, 'dev_firm', new AbortController().signal);
  services.settings.update({ security: { otherPcs: 'no' } });
  await expect(look()).rejects.toThrow('takes no calls from agents on other PCs');
  services.settings.update({ security: { otherPcs: 'ask' } });
  const answer = look();
  await vi.waitFor(() => expect(services.security.requests()).toHaveLength(1));
  expect(helper.ops).toEqual([]);
  services.security.answer(services.security.requests()[0]!.id, 'once');
  expect(await answer).toMatchObject({ dataUrl: 'data:image/jpeg;base64,AA==' });
  expect(helper.calls[0]?.args).not.toMatchObject({ screen: 17 });
});

test("an agent's press in the person's browser answers no question for them", async () => {
  const { services, helper, computer } = await desktop({ act: {}, presence: { idleMs: 60_000 } });
  const browser = { ...callers.window, deviceId: 'dev_browser1' };
  const answer = (scope: CallerScope = browser) =>
    callMethod(services, 'security.answer', { id: 'none', answer: 'once' }, scope).catch(({ code }) => code);
  expect(await answer()).toBe('not_found');
  await computer.input.send('act', { action: 'invoke', rid: 'allow' }, { caller: cody });
  vi.advanceTimersByTime(300);
  // The person moved the mouse meanwhile, and pressed nothing.
  helper.answers.presence = { idleMs: 10, pressedMs: 5000 };
  expect(await answer()).toBe('forbidden');
  expect(await answer(callers.phone)).toBe('not_found');
  expect(await answer(callers.window)).toBe('not_found');
  helper.answers.presence = { idleMs: 10, pressedMs: 50 };
  expect(await answer()).toBe('not_found');
  helper.answers.presence = () => Promise.reject(new Error('gone'));
  expect(await answer()).toBe('forbidden');
  vi.advanceTimersByTime(60_000);
  expect(await answer()).toBe('not_found');
});

test.each([
  ['leaves Secure mode', 'settings.update', { security: { mode: 'trust' } }],
  ['writes all passwords into a file', 'secrets.export', {}],
  ['exports a company with its secrets', 'companies.export', { id: null, dir: '/tmp/company' }],
])("an agent's press in the person's browser never %s", async (_name, method, params) => {
  const { services, computer } = await desktop({ act: {}, presence: { idleMs: 60_000 } });
  services.settings.update({ security: { mode: 'secure' } });
  await computer.input.send('act', { action: 'invoke', rid: 'yes' }, { caller: cody });
  const press = callMethod(services, method, params, { ...callers.window, deviceId: 'dev_browser1', sinceStart: true });
  await expect(press).rejects.toThrow('An agent used the mouse');
  expect(services.settings.get().security?.mode).toBe('secure');
});

test('what a killed runtime left held down is let go at the next start', async () => {
  const { helper, computer, restart } = await desktop({ release: undefined });
  restart();
  expect(helper.ops).not.toContain('release');
  delete helper.answers.path;
  void computer.input.drag({ from: { x: 1, y: 1 }, to: { x: 9, y: 9 }, caller: cody, target: undefined });
  await vi.waitFor(() => expect(helper.ops).toContain('path'));
  restart();
  await vi.waitFor(() => expect(helper.ops.at(-1)).toBe('release'));
});

test("nor does one of another company's agent, whose page may lie beside this one's", async () => {
  const { services, helper } = await desktop({ presence: { idleMs: 10, pressedMs: 5000 } });
  const other = tempFolder();
  Object.assign(services.host.app, { companies: { dir: tempFolder(), first: other } });
  const answer = () =>
    callMethod(services, 'security.answer', { id: 'none', answer: 'once' }, { ...callers.window, deviceId: 'dev_b' });
  await expect(answer()).rejects.toMatchObject({ code: 'not_found' });
  const { helper: theirs } = new ComputerUse({ ...services, paths: { ...services.paths, data: other } }, { helper });
  helper.answers.act = {};
  await theirs.call('act', { action: 'invoke', rid: 'allow' });
  await expect(answer()).rejects.toThrow('An agent used the mouse');
});

test('a helper that hangs at Stop makes room for one that lets go', async () => {
  const { services, helper, computer } = await desktop();
  delete helper.answers.key;
  const pressing = expect(computer.input.key('shift', { caller: cody, target: undefined })).rejects.toThrow(
    'Stopped by the person',
  );
  await vi.waitFor(() => expect(helper.ops).toContain('key'));
  await callMethod(services, 'computer.stop');
  await pressing;
  await vi.advanceTimersByTimeAsync(1000);
  expect(helper.calls.slice(-3).map(({ args }) => args)).toEqual([{}, { disposed: true }, {}]);
});
