import { clamp } from '../../../common/clamp.ts';
import { OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { watchKey } from '../../models/accounts/keys/watch-key.ts';
import type { Services } from '../../services.ts';
import { geminiLive } from '../providers/gemini-live.ts';
import { gptRealtime } from '../providers/gpt-realtime.ts';
import { codexLive, gptLive } from '../providers/live/live-engines.ts';
import type { VoicePlan } from './held-voice.ts';
import { talkerEngine } from './talker-session.ts';
import type { VoiceEngine } from './voice-engine.ts';

const overSocket = { 'gpt-realtime': gptRealtime, 'gemini-live': geminiLive };

/** Every voice behind the one interface. Nothing is opened yet. */
export function voiceEngineFor(services: Services, plan: Omit<VoicePlan, 'config'>): VoiceEngine {
  const { chatId, callId, key, leg, candidate } = plan;
  const { account, offer } = candidate;
  const { id, model } = offer;
  const mute = (on: boolean) => leg.cut(on, key || undefined);
  if (id === 'talker')
    return talkerEngine({ services, chatId, callId, talker: () => services.calls.talker.in(callId) });
  if (!account) throw new OstrelError('unavailable', 'No account serves this voice.');
  if (id === 'codex-live') return codexLive(services, account, mute);
  const onKey = (voice: VoiceEngine) => billedVoice(services, voiceOnKey(services, voice, account.id), plan);
  if (id === 'gpt-live') return onKey(gptLive(services, account, mute));

  return onKey(async (config, events, _, signal) => {
    const apiKey = await services.accounts.apiKey(account);
    if (!apiKey) throw new OstrelError('unavailable', `Realtime voice needs the API key of ${account.label}.`);
    const play = (pcm: Uint8Array) => leg.onAudio?.(pcm);
    const access = { services, key: apiKey, baseUrl: serverBaseUrl(account), model, play };
    return { session: await overSocket[id](access, config, events, signal) };
  });
}

/** The voice ends when the key that it works with is deleted, or another one. */
function voiceOnKey(
  services: Pick<Services, 'secrets' | 'accounts'>,
  engine: VoiceEngine,
  accountId: string,
): VoiceEngine {
  return async (config, events, offer, signal) => {
    let why: string | undefined;
    let end = () => {};
    const endWatch = watchKey(services, accountId, (how) => {
      why ??= `Its API key was ${how}`;
      end();
    });
    const closed = (reason?: string) => {
      endWatch();
      events.closed(reason);
    };
    const opened = await engine(config, { ...events, closed }, offer, signal).catch((error) => {
      endWatch();
      throw error;
    });
    end = () => {
      closed(why);
      opened.session.close();
    };
    if (!why) return opened;
    endWatch();
    opened.session.close();
    throw new OstrelError('unavailable', why);
  };
}

/** The voice books the seconds of each of its connections, when its provider takes money for them, and its call says so. */
export function billedVoice(
  services: Pick<Services, 'spend' | 'clock' | 'log' | 'calls'>,
  engine: VoiceEngine,
  { callId, agentId, candidate }: Pick<VoicePlan, 'callId' | 'agentId' | 'candidate'>,
): VoiceEngine {
  const { perMinuteUsd } = candidate.offer;
  if (!perMinuteUsd) return engine;
  return async (config, events, offer, signal) => {
    let bill: ConnectionBill | undefined;
    const closed = (reason?: string) => {
      bill?.end();
      events.closed(reason);
    };
    const opened = await engine(config, { ...events, closed }, offer, signal);
    const booked = (costUsd: number) => services.calls.log.addToShare(callId, { costUsd });
    bill = new ConnectionBill(services, { agentId, perMinuteUsd, booked });
    return opened;
  };
}

const stepMs = 30 * secondMs;

interface Paid {
  agentId: string;
  perMinuteUsd: number;
  booked(costUsd: number): void;
}

/** Books each second of one paid connection once, under an id of its own: every half minute, and the rest at its end. */
export class ConnectionBill {
  readonly #id: string;
  readonly #timer = setInterval(() => this.#book(), stepMs).unref();
  #countedTo: number;
  #owedMs = 0;
  #ended = false;

  constructor(
    private readonly services: Pick<Services, 'spend' | 'clock' | 'log'>,
    private readonly paid: Paid,
  ) {
    this.#countedTo = services.clock.now();
    this.#id = newId('vcn', this.#countedTo);
  }

  end(): void {
    if (this.#ended) return;
    this.#ended = true;
    clearInterval(this.#timer);
    this.#book();
  }

  #book(): void {
    const { spend, clock, log } = this.services;
    const { agentId, perMinuteUsd, booked } = this.paid;
    const now = clock.now();
    // While this PC slept no sound went out, and a clock that was set is no speech.
    this.#owedMs += clamp(now - this.#countedTo, 0, 2 * stepMs);
    this.#countedTo = now;
    const costUsd = (this.#owedMs / minuteMs) * perMinuteUsd;
    guarded(log, 'call voice not booked', () => {
      spend.record({ agentId, amount: costUsd, currency: 'USD', kind: 'tokens', ref: `voice:${this.#id}` });
      this.#owedMs = 0;
      if (costUsd > 0) booked(costUsd);
    });
  }
}
