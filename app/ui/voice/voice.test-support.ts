// A page with the ground of all recording and nothing else, for tests that call it in a browser.
import { pcm16ToFloat } from '../../../common/sound/pcm.ts';
import { Resampler } from '../../../common/sound/resampler.ts';
import { VoiceMeter } from '../../../common/sound/speech-ms.ts';
import { PieceCutter } from './pieces/cutter.ts';
import { openMicrophone } from './sound/open-microphone.ts';
import { openRecordingInput } from './sound/recording-input.ts';
import { VoiceOutlet, voiceSound } from './speech-out/voice-outlet.ts';
import { CallMesh } from './talk/mesh/call-mesh.ts';
import { WindowSound } from './talk/mesh/window-sound.ts';
import { loadTurnModels } from './turn/turn-models.ts';
import { UtteranceDetector } from './turn/utterance-detector.ts';
import { VoiceOverCapture } from './voice-over/voice-over-capture.ts';

/** How many milliseconds stand out from the recording's own noise. */
function speechMs(samples: Float32Array, sampleRate: number): number {
  const meter = new VoiceMeter(sampleRate);
  meter.add(samples);
  return meter.voicedMs();
}

const voiceGround = {
  openMicrophone,
  openRecordingInput,
  pcm16ToFloat,
  speechMs,
  PieceCutter,
  Resampler,
  loadTurnModels,
  UtteranceDetector,
  VoiceOverCapture,
  CallMesh,
  WindowSound,
  VoiceOutlet,
  voiceSound,
};
export type VoiceGround = typeof voiceGround;

Object.assign(globalThis, { voiceGround });
