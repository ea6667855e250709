import { signal } from '@preact/signals';
import { desktopBridge } from '../../foundation/hosts.ts';

const levelMs = 50;
const keptLevels = 100;
/** Enough for speech. Two minutes of it fit into a report, for when they cannot be transcribed. */
const audioBitsPerSecond = 24_000;

/** How loud the voice was lately, from 0 to 1, the newest last. */
export const voiceLevels = signal<readonly number[]>([]);

export interface VoiceRecording {
  finish(): Promise<Blob>;
  cancel(): void;
}

/** Listens to the microphone until it is told to stop. */
export async function recordVoice(): Promise<VoiceRecording> {
  await desktopBridge?.armMedia?.(['audio'])?.catch(() => {});
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  voiceLevels.value = [];
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    voiceLevels.value = [...voiceLevels.peek().slice(1 - keptLevels), loudness(samples)];
  }, levelMs);

  const recorder = new MediaRecorder(stream, { audioBitsPerSecond });
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  const stopped = new Promise((resolve) => (recorder.onstop = resolve));
  recorder.start();

  function cancel(): void {
    clearInterval(timer);
    if (recorder.state !== 'inactive') recorder.stop();
    for (const track of stream.getTracks()) track.stop();
    void context.close();
  }

  async function finish(): Promise<Blob> {
    cancel();
    await stopped;
    return new Blob(pieces, { type: recorder.mimeType });
  }
  return { finish, cancel };
}

/** Speech seldom fills a tenth of the range, so quiet differences are drawn larger. */
function loudness(samples: Float32Array): number {
  const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
  return Math.min(1, Math.sqrt(Math.sqrt(power)) * 1.5);
}
