import { type ChildProcess, fork } from 'node:child_process';
import { errorText } from '../../../../common/errors.ts';
import { PendingCalls } from '../../../../common/pending-calls.ts';
import type { Sound } from '../../../../common/sound/pcm.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Timers } from '../../../../common/time/timers.ts';

/** Sample numbers. */
export interface SampleSpan {
  start: number;
  end: number;
}

export interface Recognition {
  text: string;
  tokens?: string[];
  /** Seconds from the start of the utterance, for each token. */
  timestamps?: number[];
  durations?: number[];
  ys_log_probs?: number[];
}

export interface SoundEvent {
  name: string;
  prob: number;
}

/** What `resources/programs/speech-engine.mjs` does. */
interface Operations {
  open(request: null): { tagsSounds: boolean };
  loadRecognizer(settings: object): void;
  decode(request: { samples: Float32Array; language: string }): Recognition;
  loadVoice(settings: object): void;
  generate(request: { text: string; sid: number; speed: number; steps: number; language: string }): Sound;
  loadDetector(request: { settings: object; bufferSeconds: number }): void;
  detect(request: { samples: Float32Array; isLast: boolean }): SampleSpan[];
  loadTagger(settings: object): void;
  tag(request: { samples: Float32Array }): SoundEvent[];
}

/** No request is more than one model's load or 20 s of sound. */
const answerLimitMs = 3 * minuteMs;

/** The speech library in a process of its own. Whatever ends that process only fails the requests that wait for it. */
export class EngineProcess {
  readonly exited: Promise<void>;
  readonly #child: ChildProcess;
  readonly #calls: PendingCalls<undefined>;
  #ended = false;

  constructor(program: string, modulePath: string, timers: Timers) {
    this.#calls = new PendingCalls({ timers, deadline: answerLimitMs, expired: () => void this.stop() });
    const options = { env: { ORT_DISABLE_TELEMETRY: '1' }, execArgv: [], windowsHide: true };
    this.#child = fork(program, [modulePath], { ...options, stdio: 'ignore', serialization: 'advanced' });
    this.#child.on('message', ({ id, answer, failure }: { id: number; answer?: unknown; failure?: string }) => {
      if (failure === undefined) this.#calls.answer(id, answer);
      else this.#calls.refuse(id, new Error(failure));
    });
    this.exited = new Promise((resolve) => {
      const end = (reason: unknown) => {
        this.#ended = true;
        this.#calls.close(new Error(`the speech engine ended (${errorText(reason)})`));
        resolve();
      };
      this.#child.on('exit', (code, signal) => end(signal ?? code)).on('error', end);
    });
  }

  get ended(): boolean {
    return this.#ended;
  }

  async call<Name extends keyof Operations>(operation: Name, request: Parameters<Operations[Name]>[0]) {
    if (this.#ended) throw new Error('the speech engine has ended');
    const answer = await this.#calls.call((id) => this.#child.send({ id, operation, request }), { meta: undefined });
    return answer as ReturnType<Operations[Name]>;
  }

  stop(): Promise<void> {
    this.#ended = true;
    this.#child.kill('SIGKILL');
    return this.exited;
  }
}
