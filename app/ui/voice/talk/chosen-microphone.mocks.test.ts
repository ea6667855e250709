import { expect, onTestFinished, test, vi } from 'vitest';
import { toastList } from '../../controls/notices/toasts.ts';
import { readCallAudio } from '../devices/call-audio.ts';
import { openChosenMicrophone } from './chosen-microphone.ts';

const failure = vi.hoisted(() => ({ name: '' }));
vi.mock('../sound/open-microphone.ts', () => ({
  async openMicrophone(_use: string, _onSamples: unknown, { constraints }: { constraints: { deviceId?: object } }) {
    if (constraints.deviceId) throw Object.assign(new Error(), failure);
    return { stream: {}, close() {} };
  },
}));

test.each([
  ['OverconstrainedError', undefined, []],
  ['NotReadableError', 'headset', ['The device is in use by another app.']],
])('a chosen microphone that fails with %s', async (name, input, told) => {
  const stored = new Map([['tamsel.callAudio', '{"input":"headset"}']]);
  const setItem = (key: string, value: string) => void stored.set(key, value);
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null, setItem });
  onTestFinished(() => void vi.unstubAllGlobals());
  failure.name = name;
  await openChosenMicrophone(() => {}, { sampleRate: 16_000, blockMs: 32 });
  expect(readCallAudio().input).toBe(input);
  expect(toastList.value.map(({ body }) => body)).toEqual(told);
});
