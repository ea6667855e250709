import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import { localSpeechModel } from '../../common/models/helper-speech-models.ts';
import type { SpeechPull } from '../../common/records/hearing.ts';
import { speechModelDir } from '../../machine/files/speech-model-places.ts';
import type { SpeechParts } from '../../runtime/media/speech/engine/speech-parts.ts';
import type { InstallableModel } from '../../runtime/media/speech/install/installed-model.ts';
import { markInstalled } from '../../runtime/media/speech/install/installed-model.ts';
import { LocalSpeech } from '../../runtime/media/speech/local-speech.ts';
import type { Services } from '../../runtime/services.ts';
import type { ManualClock } from './manual-clock.ts';
import { ManualTimers } from './manual-timers.ts';
import type { RuntimeProcess } from './runtime-process.ts';

export const fakeSpeechEngine = fileURLToPath(new URL('../../fakes/speech-engine.cjs', import.meta.url));

export const canary = 'canary-180m-flash-int8';
export const parakeet = 'parakeet-tdt-0.6b-v3-int8';
export const voiceModel = 'supertonic-3-int8';

/** Makes a model look installed, with `content` in each of its files. */
export function plantModel(dataDir: string, given: string | InstallableModel, content: string | Buffer = 'good'): void {
  const model = typeof given === 'string' ? localSpeechModel(given)! : given;
  const folder = speechModelDir(dataDir, model);
  mkdirSync(folder, { recursive: true });
  for (const file of model.files) writeFileSync(join(folder, file), content);
  markInstalled(dataDir, model, 0);
}

/** As if somebody had set up speech to text: else no agent can be called. */
export async function letHear(runtime: RuntimeProcess): Promise<void> {
  plantModel(runtime.data, canary);
  await runtime.call('settings.update', { voice: { localStt: canary } });
}

/** Gives the services a local speech on a roomy PC with manual timers. A download plants its model at once. */
export function withLocalSpeech(
  services: Services & { clock: ManualClock },
  { engine = fakeSpeechEngine, ...parts }: Partial<SpeechParts> & { engine?: string } = {},
) {
  const timers = new ManualTimers(services.clock);
  const downloads: string[] = [];
  const pulls: SpeechPull[] = [];
  services.outside = { ...services.outside, env: { ...services.outside.env, TAMSEL_SPEECH_STAND_IN: engine } };
  const speech = new LocalSpeech(services, {
    timers,
    hardware: () => ({ totalRamMb: 16_384, freeRamMb: 8000, cpuCores: 8 }),
    freeBytes: () => 1e11,
    ...parts,
    async installer(model, options) {
      downloads.push(model.id);
      await parts.installer?.(model, options);
      options.progress?.('unpacking', model.download.bytes, model.download.bytes);
      plantModel(options.dataDir, model);
    },
  });
  services.localSpeech = speech;
  services.bus.on('voice.pull', (pull) => void pulls.push(pull));
  onTestFinished(() => speech.stop());
  return { speech, timers, downloads, pulls };
}
