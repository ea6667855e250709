import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deferred } from '../../../common/deferred.ts';
import { OstrelError } from '../../../common/errors.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import type { Rectangle } from '../../platform/shell.ts';
import { HeldFolder } from '../held-folder.ts';
import { Bubble, type BubblePlace } from './bubble.ts';
import type { BubbleWork } from './bubble-work.ts';
import { Recording } from './recording.ts';
import type { Look, Point } from './shapes-and-places.ts';

const screen = { x: 0, y: 0, width: 1000, height: 800 };
const take = (seconds = 1) => {
  const recording = new Recording();
  recording.add(0, new Uint8Array(seconds * 32_000));
  return recording;
};

/** A bubble on one screen, with a company that answers at once unless told otherwise. */
function bubble(kept?: BubblePlace, folder?: string, appInFront = false) {
  const frame = {
    area: screen,
    bounds: { x: 0, y: 0, width: 0, height: 0 } as Rectangle,
    look: 'dot' as Look,
    focused: false,
    at: { x: 500, y: 400 } as Point,
    setBounds: (place: Rectangle) => void (frame.bounds = place),
    workArea: () => frame.area,
    cursor: async () => frame.at,
    shown: false,
    show: (look: Look, focus: boolean) => Object.assign(frame, { look, focused: focus, shown: true }),
    hide: () => void (frame.shown = false),
    redraw: vi.fn(),
    menu: vi.fn(),
  };
  const work = {
    hear: vi.fn(async () => 'call the baker'),
    addTask: vi.fn(async () => ({ id: '1.1.7' })),
    chatAbout: vi.fn(async () => '1.1.9'),
    whyHeld: vi.fn(async (): Promise<string | undefined> => undefined),
  };
  let speaks = false;
  const outside = { open: vi.fn(), endCall: vi.fn(), keep: vi.fn(), shownChanged: vi.fn() };
  const takes = new Map<number, Recording>();
  const shot = vi.fn(async () => ({ data: new Uint8Array(1), mime: 'image/png', thumb: 'data:' }));
  const bar = new Bubble({
    company: () => undefined,
    ...outside,
    frame,
    work: work as unknown as BubbleWork,
    recording: (number) => takes.get(number),
    isRecording: () => speaks,
    appInFront,
    held: folder === undefined ? undefined : new HeldFolder(folder),
    kept,
    primaryArea: screen,
    shot,
    log() {},
  });
  return { bar, frame, work, takes, shot, speak: (now: boolean) => (speaks = now), ...outside };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, Point, Rectangle]>([
  ['up and left from the lower right', { x: 940, y: 740 }, { x: 648, y: 656, width: 336, height: 128 }],
  ['down and right from the upper left', { x: 10, y: 10 }, { x: 10, y: 10, width: 336, height: 128 }],
])('the panel opens towards the middle: %s', async (_, dot, panel) => {
  const { bar, frame } = bubble({ ...dot, look: 'dot' });
  await bar.act({ act: 'open' });
  expect(frame).toMatchObject({ bounds: panel, look: 'panel', focused: true });
  await bar.act({ act: 'close' });
  expect(frame).toMatchObject({ bounds: dot, look: 'dot', focused: false });
});

test('it names its keys only while they work', async () => {
  const { bar, frame } = bubble();
  const named = async () => {
    const view = await bar.act({ act: 'menu' });
    return [view.hasKeys, frame.menu.mock.lastCall?.[0][1].label.includes('Ctrl+Alt+N')];
  };
  expect(await named()).toEqual([undefined, false]);
  bar.hasKeys = true;
  expect(await named()).toEqual([true, true]);
});

test('a to-do keeps its one picture of the screen until it is sent, and is never made twice', async () => {
  const { bar, shot, work } = bubble();
  await bar.act({ act: 'open' });
  await bar.act({ act: 'close' });
  await bar.act({ act: 'open' });
  expect(shot).toHaveBeenCalledTimes(1);

  work.addTask.mockRejectedValueOnce(new Error('no link'));
  expect(await bar.act({ act: 'send', text: 'Order bread' })).toMatchObject({
    note: 'Not sent: no link',
    look: 'panel',
  });
  work.chatAbout.mockRejectedValueOnce(new Error('no chat'));
  const sent = await bar.act({ act: 'send', text: 'Order bread', call: true });
  expect(sent).toMatchObject({ done: true, text: '', shots: [] });
  expect(sent.note).toContain('The task is there');
  const ids = work.addTask.mock.calls.map(([draft]: unknown[]) => (draft as { clientId: string }).clientId);
  expect(ids[0]).toBe(ids[1]);
  await bar.act({ act: 'send', text: 'Order milk' });
  expect((work.addTask.mock.calls[2] as unknown[])[0]).not.toMatchObject({ clientId: ids[0] });
});

test.each([
  ['in the bubble', false, 'Your to-do waits: The credit of Key is used up.'],
  ['by the app alone while that is in front', true, undefined],
])('a to-do that nothing can work on is told of %s', async (_, inApp, note) => {
  const { bar, frame, work } = bubble(undefined, undefined, inApp);
  const why = deferred<string>();
  work.whyHeld.mockReturnValue(why.promise);
  expect(await bar.act({ act: 'send', text: 'Order bread' })).toMatchObject({ done: true, look: 'dot' });
  why.resolve('The credit of Key is used up');
  await vi.advanceTimersByTimeAsync(1);
  expect([bar.view().note, frame.look]).toEqual([note, note ? 'panel' : 'dot']);
});

test('the first picture that goes along is told of, also when it was sent by a hold', async () => {
  const first = bubble();
  expect((await first.bar.act({ act: 'open' })).note).toContain('A picture of this screen goes along');
  await first.bar.act({ act: 'send', text: 'Order bread' });
  expect((await first.bar.act({ act: 'open' })).note).toBeUndefined();
  expect((await bubble(first.keep.mock.lastCall?.[0]).bar.act({ act: 'open' })).note).toBeUndefined();

  const held = bubble();
  held.takes.set(1, take());
  await held.bar.act({ act: 'hold' });
  const told = { done: true, look: 'panel', note: 'Sent, with a picture of this screen.' };
  expect(await held.bar.act({ act: 'quick', take: 1 })).toMatchObject(told);
  await held.bar.act({ act: 'hold' });
  expect(await held.bar.act({ act: 'quick', take: 1 })).not.toHaveProperty('note');
});

test('a to-do that is sent at once still takes its picture along', async () => {
  const { bar, shot, work } = bubble();
  const taken = deferred<Awaited<ReturnType<typeof shot>>>();
  shot.mockReturnValue(taken.promise);
  const opened = bar.act({ act: 'open' });
  const sent = bar.act({ act: 'send', text: 'Look at this' });
  taken.resolve({ data: new Uint8Array(1), mime: 'image/png', thumb: 'data:' });
  expect([(await opened).done, (await sent).done]).toEqual([undefined, true]);
  expect(work.addTask).toHaveBeenCalledWith(expect.objectContaining({ shots: [expect.anything()] }), []);
});

test('what is said to the closed bubble goes out alone, and a to-do that is being written stays', async () => {
  const { bar, takes, work } = bubble();
  await bar.act({ act: 'open' });
  await bar.act({ act: 'text', text: 'Half a thought' });
  takes.set(1, take()).set(2, take());
  work.hear.mockRejectedValueOnce(new Error('nobody hears'));
  await bar.act({ act: 'hear', take: 2 });
  await bar.act({ act: 'close' });
  await bar.act({ act: 'hold' });
  const spoken = bar.act({ act: 'quick', take: 1 });
  await bar.act({ act: 'text', text: 'Half a thought, and more' });
  expect(await spoken).toMatchObject({ done: true, text: 'Half a thought, and more' });
  expect(work.addTask).toHaveBeenCalledWith(expect.objectContaining({ text: 'call the baker' }), []);
  expect((await bar.act({ act: 'open' })).note).toContain('Recording kept');
});

test('words that come while somebody types stand behind what is typed', async () => {
  const { bar, takes } = bubble();
  takes.set(1, take());
  await bar.act({ act: 'hear', take: 1 });
  expect(await bar.act({ act: 'text', text: 'Today ', added: 0 })).toMatchObject({ text: 'Today call the baker' });
  expect(await bar.act({ act: 'text', text: 'Today call ', added: 1 })).toMatchObject({ text: 'Today call ' });
});

test('an update waits for what would go with the app, but not for ever for a forgotten text or recording', async () => {
  const { bar, takes, work } = bubble();
  await bar.act({ act: 'open' });
  await bar.act({ act: 'text', text: 'Order bread' });
  expect(bar.holdsWork).toBe(false);
  await bar.act({ act: 'shot' });
  expect(bar.holdsWork).toBe(true);
  await bar.act({ act: 'send', text: 'Order bread' });
  expect(bar.holdsWork).toBe(false);
  takes.set(1, take());
  work.hear.mockRejectedValue(new Error('nobody hears'));
  const hearing = bar.act({ act: 'hear', take: 1 });
  expect(bar.holdsWork).toBe(true);
  await hearing;
  expect(bar.holdsWork).toBe(false);
});

test('a recording that cannot be heard is kept, tried again, and goes along as sound', async () => {
  const { bar, takes, work } = bubble();
  const sound = take();
  takes.set(1, sound);
  work.hear.mockRejectedValue(new Error('nobody hears'));
  await bar.act({ act: 'open' });
  expect((await bar.act({ act: 'hear', take: 1 })).note).toContain('Recording kept');
  await vi.advanceTimersByTimeAsync(5000);
  expect(work.hear).toHaveBeenCalledTimes(2);
  await bar.act({ act: 'send', text: '' });
  expect(work.addTask).toHaveBeenCalledWith(expect.anything(), [sound]);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(work.hear).toHaveBeenCalledTimes(2);
});

test('a silent hold sends nothing that was kept before', async () => {
  const { bar, takes, work } = bubble();
  takes.set(1, take()).set(2, take());
  work.hear.mockRejectedValueOnce(new Error('nobody hears')).mockResolvedValue('');
  await bar.act({ act: 'hear', take: 1 });
  await bar.act({ act: 'hold' });
  expect(await bar.act({ act: 'quick', take: 2 })).toMatchObject({ look: 'panel' });
  expect(work.addTask).not.toHaveBeenCalled();
});

test('what nothing here can hear is not sent as if it were understood', async () => {
  const { bar, takes, work } = bubble();
  takes.set(1, take());
  work.hear.mockRejectedValue(new OstrelError('unavailable', 'Not set up.', { details: { deaf: true } }));
  await bar.act({ act: 'hold' });
  const view = await bar.act({ act: 'quick', take: 1 });
  expect(view).toMatchObject({ look: 'panel', note: expect.stringContaining('No speech to text is set up') });
  expect(work.addTask).not.toHaveBeenCalled();
});

test('a recording without words is said to have none, also one that was kept', async () => {
  const { bar, takes, work } = bubble();
  takes.set(1, take()).set(2, take());
  await bar.act({ act: 'open' });
  work.hear.mockResolvedValue('');
  expect((await bar.act({ act: 'hear', take: 1 })).note).toContain('Nothing heard');
  work.hear.mockRejectedValueOnce(new Error('nobody hears'));
  expect((await bar.act({ act: 'hear', take: 2 })).note).toContain('Recording kept');
  await vi.advanceTimersByTimeAsync(5000);
  expect(bar.view().note).toContain('Nothing heard');
});

test('while one of several kept recordings is still to be heard, the bubble says so', async () => {
  const { bar, takes, work } = bubble();
  takes.set(1, take()).set(2, take());
  await bar.act({ act: 'open' });
  work.hear.mockRejectedValue(new Error('nobody hears'));
  for (const one of [1, 2]) await bar.act({ act: 'hear', take: one });
  work.hear.mockResolvedValueOnce('Order');
  await vi.advanceTimersByTimeAsync(5000);
  expect(bar.view()).toMatchObject({ text: 'Order', note: expect.stringContaining('Recording kept') });
});

test('what waits in the bubble outlives the app', async () => {
  const folder = join(tempFolder(), 'held');
  const first = bubble(undefined, folder);
  first.takes.set(1, take(2));
  first.work.hear.mockRejectedValue(new Error('no network'));
  await first.bar.act({ act: 'text', text: 'Order' });
  await first.bar.act({ act: 'hear', take: 1 });
  first.bar.dispose();
  // Killed while it wrote.
  writeFileSync(join(folder, '1.pcm.77.tmp'), 'half a recording');

  const kept: BubblePlace = first.keep.mock.lastCall?.[0];
  const next = bubble(kept, folder);
  expect(next.bar.view()).toMatchObject({ text: 'Order', note: expect.stringContaining('Recording kept') });
  await vi.advanceTimersByTimeAsync(5000);
  // Each time it is killed, and has no time to write anything down.
  const afterKill = () => bubble(next.keep.mock.lastCall?.[0], folder).bar.view();
  expect([next.bar.view(), afterKill()]).toMatchObject(Array(2).fill({ text: 'Order call the baker' }));
  next.work.chatAbout.mockImplementationOnce(async () => {
    expect(afterKill()).toEqual({ look: 'dot', shots: [], text: '', added: 0 });
    return '1.1.9';
  });
  await next.bar.act({ act: 'send', text: 'Order call the baker', call: true });
  const { draft } = kept;
  expect(next.work.addTask).toHaveBeenCalledWith(expect.objectContaining({ clientId: draft?.clientId }), []);
  expect(next.open).toHaveBeenCalledWith({ conversationId: '1.1.9', call: true });
  expect(readdirSync(folder)).toEqual([]);
});

test('a reminder stands in the bubble until it is pressed or closed, and gives way to a call', async () => {
  const { bar, open } = bubble();
  const due = { title: 'Due: Call Bo', taskId: '1.1.9' };
  bar.setDue(due);
  expect(bar.view()).toMatchObject({ look: 'call', call: { title: 'Due: Call Bo' }, due: true });
  bar.setCall({ conversationId: '1.1.4', title: 'Ben' });
  expect(bar.view()).not.toHaveProperty('due');
  bar.setCall(null);
  expect(await bar.act({ act: 'app' })).toMatchObject({ look: 'dot' });
  expect(open).toHaveBeenCalledWith({ taskId: '1.1.9' });
  bar.setDue(due);
  expect(await bar.act({ act: 'hangup' })).toMatchObject({ look: 'dot' });
});

test('a call makes the bubble a pill, until it ends or never begins', async () => {
  const { bar, frame, open, endCall } = bubble();
  await bar.act({ act: 'send', text: 'Talk about the rent', call: true });
  expect(open).toHaveBeenCalledWith({ conversationId: '1.1.9', call: true });
  expect(bar.view()).toMatchObject({ look: 'call', call: { title: 'Calling…' } });
  await vi.advanceTimersByTimeAsync(45_000);
  expect(frame.look).toBe('dot');

  bar.setCall({ conversationId: '1.1.9', title: 'Ben' });
  expect(bar.view()).toMatchObject({ look: 'call', call: { title: 'Ben' } });
  await bar.act({ act: 'hangup' });
  expect(endCall).toHaveBeenCalledWith('1.1.9');
  expect(frame.look).toBe('dot');
});

test('it is pulled out of the window, dropped, parked and found again where it was', async () => {
  const { bar, frame, keep, shownChanged } = bubble({ x: 100, y: 100, look: 'dot', hidden: true });
  await bar.handle('move');
  expect(bar.shown).toBe(false);
  await bar.handle('pull');
  frame.at = { x: 2000, y: 300 };
  await bar.handle('drop');
  expect(keep).toHaveBeenLastCalledWith({ x: 956, y: 278, look: 'dot', area: screen });
  await bar.act({ act: 'fold' });
  expect(frame.bounds).toEqual({ x: 988, y: 280, width: 12, height: 40 });
  // Back on its handle before anybody knows where the pointer was.
  const pulled = bar.handle('pull');
  await bar.handle('park');
  await pulled;
  expect(shownChanged.mock.calls).toEqual([[false], [true], [false]]);
  await bar.toggle();
  expect(bar.view()).toMatchObject({ look: 'panel' });
});

test('over another company’s window it shows only a call, which nothing there tells of', async () => {
  const { bar, frame } = bubble();
  const seen: boolean[] = [];
  for (const change of [
    () => bar.setOtherInFront(true),
    () => bar.setCall({ conversationId: '1.1.9', title: 'Ben' }),
    () => bar.setCall(null),
    () => bar.toggle(),
    () => bar.act({ act: 'close' }),
    () => bar.setOtherInFront(false),
  ]) {
    await change();
    seen.push(frame.shown);
  }
  expect(seen).toEqual([false, true, false, true, false, true]);
});

test('it steps aside while the person is in the app, unless they want it there or are using it', async () => {
  const { bar, frame, speak } = bubble(undefined, undefined, true);
  const seen = [frame.shown];
  const then = (change: () => unknown) => {
    change();
    seen.push(frame.shown);
  };
  then(() => bar.setAppInFront(false));
  then(() => bar.setAppInFront(true));
  then(() => bar.setCall({ conversationId: '1.1.9', title: 'Ben' }));
  then(() => bar.handle('press'));
  then(() => bar.setAppInFront(false));
  speak(true);
  then(() => bar.setAppInFront(true));
  speak(false);
  then(() => bar.setCall(null));
  expect(seen).toEqual([false, true, false, false, true, true, true, false]);

  await bar.toggle();
  expect(frame).toMatchObject({ shown: true, look: 'panel' });
  await bar.act({ act: 'close' });
  expect([frame.shown, bar.shown]).toEqual([false, true]);

  // The window hears of its focus after the press that began the pull.
  bar.setAppInFront(false);
  await bar.handle('pull');
  bar.setAppInFront(true);
  await bar.handle('drop');
  expect(frame.shown).toBe(true);
});

test('on another screen it stands as far from the same edges, also after a start', () => {
  const { bar, frame, keep } = bubble({ x: 940, y: 700, look: 'dot' });
  frame.area = { x: 0, y: 30, width: 1920, height: 1050 };
  bar.screensChanged();
  expect(frame.bounds).toMatchObject({ x: 1860, y: 980 });
  const next = bubble(keep.mock.lastCall?.[0]);
  next.frame.area = frame.area;
  next.bar.screensChanged();
  expect(next.frame.bounds).toMatchObject({ x: 1860, y: 980 });
});
