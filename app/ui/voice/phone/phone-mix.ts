import { asText, type JsonObject } from '../../../../common/json.ts';
import type { OnSamples } from '../../../../common/sound/open-capture.ts';
import { audioLimits, pcm16ToFloat } from '../../../../common/sound/pcm.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { bytesOfBase64 } from '../../data/files/base64.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';

const noticeMs = 8000;
const microphoneOnly = 'Only the microphone is recorded.';
let lastMix = 0;

/** The microphone together with what the phone plays, as its app mixes them. Nothing when it cannot, which the person is told. */
export function openPhoneMix(onSamples: OnSamples, onLost: () => void): Promise<{ close(): void } | undefined> {
  const id = `mix-${Date.now().toString(36)}-${(++lastMix).toString(36)}`;
  return new Promise((resolve) => {
    let state: 'asked' | 'live' | 'over' = 'asked';
    const handlers: Record<string, (message: JsonObject) => void> = {
      'mix.started'(message) {
        if (state !== 'asked') return;
        state = 'live';
        showProblem(message);
        resolve({ close });
      },
      'mix.failed'() {
        if (state !== 'asked') return;
        end();
        showProblem({ problem: microphoneOnly });
      },
      'mix.pcm'({ data }) {
        if (state === 'live') onSamples(pcm16ToFloat(bytesOfBase64(asText(data))), audioLimits.sampleRate);
      },
      'mix.alone': showProblem,
      'mix.lost'() {
        const wasLive = state === 'live';
        end();
        if (!wasLive) return;
        showProblem({ problem: microphoneOnly });
        onLost();
      },
    };
    const stops = Object.entries(handlers).map(([kind, handle]) =>
      onNative(kind, (message) => message.id === id && handle(message)),
    );
    function end(): void {
      state = 'over';
      for (const stop of stops) stop();
      resolve(undefined);
    }
    function close(): void {
      if (state !== 'live') return;
      end();
      nativePost({ t: 'mix.stop', id });
    }
    if (!nativePost({ t: 'mix.start', id })) end();
  });
}

function showProblem({ problem }: JsonObject): void {
  const body = asText(problem);
  if (body) showToast({ title: 'Phone audio', body }, noticeMs);
}
