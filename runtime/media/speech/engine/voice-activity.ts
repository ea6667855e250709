import { join } from 'node:path';
import { errorText } from '../../../../common/errors.ts';
import type { LocalSpeechModel } from '../../../../common/models/local-speech-models.ts';
import { audioLimits } from '../../../../common/sound/pcm.ts';
import { speechModelDir } from '../../../../machine/files/speech-model-places.ts';
import type { Services } from '../../../services.ts';
import { sha256OfFile } from '../../store/file-pieces.ts';
import { isSpeechModelInstalled, markUninstalled } from '../install/installed-model.ts';
import type { EngineLoader } from './engine-loader.ts';
import type { EngineProcess, SampleSpan } from './engine-process.ts';
import { detectorSettings } from './engine-settings.ts';
import type { ModelSlot } from './model-slot.ts';

/** Sound goes to the detector in pieces of whole windows, so that no message holds the event loop. */
const pieceSamples = 512 * 512;

/** Finds where somebody speaks. */
export class VoiceActivity {
  constructor(
    private readonly services: Pick<Services, 'paths' | 'log'>,
    private readonly loader: EngineLoader,
    private readonly model: LocalSpeechModel,
    private readonly slot: ModelSlot,
  ) {}

  /** Nothing when the detector is not there or does not work. */
  async speechIn(samples: Float32Array): Promise<SampleSpan[] | undefined> {
    const { paths, log } = this.services;
    const { model, slot } = this;
    if (!isSpeechModelInstalled(paths.data, model)) return undefined;
    const file = join(speechModelDir(paths.data, model), model.files[0]);
    let warning = 'silero vad failed to load';

    const detect = async (engine: EngineProcess) => {
      const bufferSeconds = Math.ceil(samples.length / audioLimits.sampleRate) + 5;
      await engine.call('loadDetector', { settings: detectorSettings(file), bufferSeconds });
      warning = 'silero vad failed';
      const spans: SampleSpan[] = [];
      for (let at = 0; at < samples.length; at += pieceSamples) {
        const end = at + pieceSamples;
        spans.push(
          ...(await engine.call('detect', { samples: samples.subarray(at, end), isLast: end >= samples.length })),
        );
      }
      return spans;
    };

    try {
      // The library takes a damaged file without complaint, and then hears only silence.
      if ((await sha256OfFile(file)) !== model.download.sha256) {
        markUninstalled(paths.data, model);
        throw new Error('its file is damaged');
      }
      const load = async () => (await this.loader.loadSpeechEngine()).engine;
      return await slot.use(load, (engine) => slot.queue.run(() => detect(engine)));
    } catch (error) {
      log.warn(warning, { error: errorText(error) });
      return undefined;
    }
  }
}
