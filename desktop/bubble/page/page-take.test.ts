import { afterEach, expect, test, vi } from 'vitest';
import { audioLimits } from '../../../common/sound/pcm.ts';
import { PageTake } from './page-take.ts';

afterEach(() => vi.unstubAllGlobals());

test('what was said as the recording ended is in it, though the microphone gives its sound in blocks', async () => {
  const node = { connect: () => node, disconnect() {}, gain: {}, onaudioprocess: (_: object) => {} };
  class PlayedContext {
    state = 'running';
    sampleRate = audioLimits.sampleRate;
    destination = {};
    createScriptProcessor = () => node;
    createMediaStreamSource = () => node;
    createGain = () => node;
    async resume() {}
    async close() {}
  }
  const stream = { getTracks: () => [] };
  let sent = 0;
  vi.stubGlobal('AudioContext', PlayedContext);
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => stream } });
  vi.stubGlobal('fetch', async (_: string, { body }: { body: Blob }) => {
    sent += body.size;
    return { ok: true };
  });
  const block = new Float32Array(4096);
  const hear = () => node.onaudioprocess({ inputBuffer: { getChannelData: () => block } });

  const take = await PageTake.open();
  hear();
  const finished = take.finish();
  hear();
  hear();
  expect(await finished).toBe(true);
  expect(sent).toBe(3 * 2 * block.length);
});
