import { vadModel } from '../../../../common/models/helper-speech-models.ts';
import type { LocalSpeechModel } from '../../../../common/models/local-speech-models.ts';
import type { Hardware } from '../../../../common/models/speech-model-offers.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import { hardwareFacts } from '../../../models/uses/local-speech-offers.ts';
import { freeDiskBytes } from '../../../storage/free-disk-bytes.ts';
import { installSpeechModel } from '../install/install-speech-model.ts';

/** What local speech takes from the machine and the catalogue. Tests replace single ones. */
export interface SpeechParts {
  timers: Timers;
  hardware(): Hardware;
  freeBytes(folder: string): number;
  installer: typeof installSpeechModel;
  vadModel: LocalSpeechModel;
}

export const realSpeechParts: SpeechParts = {
  timers: unrefTimers,
  hardware: hardwareFacts,
  freeBytes: freeDiskBytes,
  installer: installSpeechModel,
  vadModel,
};
