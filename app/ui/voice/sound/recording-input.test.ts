import { expect, onTestFinished, test, vi } from 'vitest';
import type { OnSamples } from '../../../../common/sound/open-capture.ts';
import { openRecordingInput } from './recording-input.ts';

/** Microphones that the test opens, unplugs and lets speak. */
function devices() {
  const opened: { say: OnSamples; unplug(): void; isOpen: boolean }[] = [];
  async function openMicrophone(say: OnSamples) {
    const track = new EventTarget();
    const device = { say, unplug: () => track.dispatchEvent(new Event('ended')), isOpen: true };
    opened.push(device);
    if (opened.length > 3) throw new Error('No microphone');
    const stream = { getAudioTracks: () => [track] } as unknown as MediaStream;
    return { stream, close: () => void (device.isOpen = false) };
  }
  return { opened, openMicrophone };
}

const settled = () => new Promise((resolve) => setTimeout(resolve));
const block = new Float32Array(1);

test('the next microphone takes over from one that is unplugged, until there is none', async () => {
  const { opened, openMicrophone } = devices();
  const rates: number[] = [];
  const lost: unknown[] = [];
  await openRecordingInput(
    (_, rate) => rates.push(rate),
    openMicrophone,
    (error) => lost.push(error),
  );
  for (const rate of [16_000, 48_000, 44_100]) {
    opened.at(-1)?.say(block, rate);
    opened.at(-1)?.unplug();
    await settled();
  }
  expect([rates, lost]).toEqual([[16_000, 48_000, 44_100], [new Error('No microphone')]]);
  expect(opened.slice(0, 3).map(({ isOpen }) => isOpen)).toEqual([false, false, false]);
});

test.each([
  ['that gave no sound is not opened again and again', (input: { close(): void }) => void input, 1, 1],
  ['is not replaced once the recording is over', (input: { close(): void }) => input.close(), 1, 0],
])('a microphone %s', async (_, before, count, lostCount) => {
  const { opened, openMicrophone } = devices();
  const lost: unknown[] = [];
  before(
    await openRecordingInput(
      () => {},
      openMicrophone,
      (error) => lost.push(error),
    ),
  );
  opened[0]?.unplug();
  await settled();
  expect([opened.length, lost.length, opened[0]?.isOpen]).toEqual([count, lostCount, false]);
});

test('a microphone that falls silent for good is replaced, but not by a page that was only busy', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { opened, openMicrophone } = devices();
  const input = await openRecordingInput(() => {}, openMicrophone);
  for (let check = 0; check < 5; check++) {
    opened[0]?.say(block, 16_000);
    await vi.advanceTimersByTimeAsync(4000);
  }
  expect(opened).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(4000);
  expect(opened.map(({ isOpen }) => isOpen)).toEqual([false, true]);
  input.close();
  expect(vi.getTimerCount()).toBe(0);
});
