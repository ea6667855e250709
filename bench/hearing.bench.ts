import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { mebibyte } from '../common/sizes.ts';
import { toneWav, wavOf, withChunks } from '../runtime/media/audio/audio.test-support.ts';
import { decodeRecording } from '../runtime/media/audio/decode-recording.ts';
import { hasVoice } from '../runtime/media/audio/has-voice.ts';
import { report, timeOf } from './measure.ts';
import { withFolder } from './with-runtime.ts';
import { withServices } from './with-services.ts';

/** How long other calls wait at most while the worst recordings are measured and decoded. */
export function run(): Promise<void> {
  const noise = (mebibytes: number) => Buffer.alloc(mebibytes * mebibyte, 'noisy');
  const recordings = {
    '48 kHz stereo': wavOf(noise(24), { rate: 48_000, channels: 2 }),
    '192 kHz, 8 bit': wavOf(noise(24), { rate: 192_000, bits: 8 }),
    '4 kHz, 8 bit, 100 minutes': wavOf(noise(24), { rate: 4000, bits: 8 }),
    '65535 channels': wavOf(noise(24), { channels: 65_535, bits: 8 }),
    '3 million empty chunks': withChunks(toneWav(), 0, 3_000_000),
  };
  return withFolder((folder) =>
    withServices(folder, async (services) => {
      for (const [label, wav] of Object.entries(recordings)) {
        const { id } = await services.files.put(wav);
        const delay = monitorEventLoopDelay({ resolution: 1 });
        delay.enable();
        await sleep(5);
        const ms = await timeOf(() => hasVoice(wav).then(() => decodeRecording(services, id)));
        delay.disable();
        report(
          'ms',
          { label: `longest wait: ${label}`, value: delay.max / 1e6 },
          { label: 'the whole work', value: ms },
        );
      }
    }),
  );
}
