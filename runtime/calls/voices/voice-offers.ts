import type { StartedCall } from '../../../common/methods/calls.ts';
import type { Account } from '../../../common/records/account.ts';
import type { VoiceTransport } from '../../../common/records/call.ts';
import type { VoiceEngineId, VoiceOffer } from '../../../common/records/voice-offer.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { realtimeProfile } from './realtime-profile.ts';
import type { RealtimeRoute } from './realtime-route.ts';
import type { VoiceCandidate } from './voice-engine.ts';

export const voiceTransports: Record<VoiceEngineId, VoiceTransport> = {
  'codex-live': 'webrtc',
  'gpt-live': 'webrtc',
  'gpt-realtime': 'socket',
  'gemini-live': 'socket',
  talker: 'device-speech',
};

export const engineLabels: Record<VoiceEngineId, string> = {
  'codex-live': 'ChatGPT Live',
  'gpt-live': 'GPT-Live',
  'gpt-realtime': 'GPT Realtime',
  'gemini-live': 'Gemini Live',
  talker: 'Free voice',
};

const perMinuteUsd = { 'gpt-live': 0.05, 'gpt-realtime': 0.1, 'gemini-live': 0.02 };

const realtimeOffText = 'realtime voice is off in Settings › Models';
const voicesOfLogin = 2;

export interface OfferFacts {
  accounts: readonly Account[];
  realtime: Settings['voice']['realtime'] | undefined;
  /** The engine that the person chose. */
  pick?: Settings['voice']['engine'];
  route?: RealtimeRoute;
  /** Only the paid-use setting holds every route back. */
  routeLocked: boolean;
  mayBill(account: Account): boolean;
  /** How many ChatGPT Live voices are open on the login. */
  liveOn(account: Account): number;
  /** Why a plan login waits. */
  held(account: Account): string | undefined;
}

/** Every voice, with why it cannot run now. The first available one is taken. */
export function voiceOffers(facts: OfferFacts): VoiceCandidate[] {
  const offers = [planVoice(facts), keyVoice(facts), ...socketVoices(facts), freeVoice()];
  const picked = offers.find(({ offer }) => offer.available && offer.id === facts.pick);
  return picked ? [picked, ...offers.filter((one) => one !== picked)] : offers;
}

export function autoVoice(candidates: readonly VoiceCandidate[]): VoiceEngineId {
  return candidates.find(({ offer }) => offer.available)?.offer.id ?? 'talker';
}

export interface OfferedVoices {
  engines: VoiceOffer[];
  auto: VoiceEngineId;
  /** The voice for which a device can already make a line ready. */
  expected?: VoiceEngineId;
}

export function offeredVoices(
  candidates: readonly VoiceCandidate[],
  pick: VoiceEngineId | 'auto' = 'auto',
): OfferedVoices {
  const auto = autoVoice(candidates);
  const isLine = (id: VoiceEngineId) => voiceTransports[id] === 'webrtc';
  const likely = [auto, ...candidates.flatMap(({ offer }) => (offer.off ? [] : offer.id))].find(isLine);
  const expected = pick === 'auto' ? likely : isLine(pick) ? pick : undefined;
  return { engines: candidates.map(({ offer }) => offer), auto, ...(expected && { expected }) };
}

export function voiceChoice(candidates: readonly VoiceCandidate[], wished?: VoiceEngineId): StartedCall['voice'] {
  const offers = candidates.flatMap(({ offer }) => (offer.available ? offer : []));
  const offer = offers.find(({ id }) => id === wished) ?? offers[0];
  return offer && { engine: offer.id, transport: voiceTransports[offer.id], offer };
}

/** A voice of a device that asked for one over this runtime's socket. */
export function socketOffer({ account, model }: RealtimeRoute): VoiceCandidate {
  return apiCandidate(realtimeProfile(account)?.engine ?? 'gpt-realtime', model, account);
}

function planVoice({ accounts, held, liveOn }: OfferFacts): VoiceCandidate {
  const logins = byPriority(accounts, (one) => one.provider === 'codex' && one.planVoice === true && !!one.home);
  const free = logins.filter((login) => held(login) === undefined);
  const chosen = free.find((login) => liveOn(login) < voicesOfLogin);
  const [first] = logins;
  const why = !first
    ? 'turn on "Live voice with my ChatGPT plan" on your ChatGPT account'
    : free.length > 0
      ? `${voicesOfLogin} calls already run on this login`
      : held(first);
  const id = 'codex-live';
  const model = 'gpt-live-1.1-codex';
  const label = `${engineLabels[id]} · your plan`;
  const offer: VoiceOffer = { id, model, label, paid: 'plan', unofficial: true, available: chosen !== undefined };
  if (!chosen) Object.assign(offer, { why }, !first && { off: true });
  const account = chosen ?? first;
  return { ...(account && { account }), model, offer };
}

function keyVoice({ accounts, realtime, mayBill }: OfferFacts): VoiceCandidate {
  const keys = byPriority(
    accounts,
    ({ provider, auth }) => provider === 'openai' && (auth === 'api_key' || auth === 'env'),
  );
  const billable = keys.find(mayBill);
  const missing = keys.length > 0 ? 'paid use is off' : 'needs an OpenAI API key';
  const why = realtime !== 'auto' ? realtimeOffText : billable ? undefined : missing;
  return apiCandidate('gpt-live', 'gpt-live-1.1', billable ?? keys[0], why);
}

function socketVoices({ realtime, route, routeLocked }: OfferFacts): VoiceCandidate[] {
  const served = route && realtimeProfile(route.account)?.engine;
  const off = realtime === 'auto' ? undefined : realtimeOffText;
  const missing = routeLocked ? 'paid use is off' : 'needs an OpenAI or Google API key';
  const candidate = (id: 'gpt-realtime' | 'gemini-live', model: string) => {
    if (route && served === id) return apiCandidate(id, route.model, off ? undefined : route.account, off);
    const other = route || id === 'gemini-live' ? 'the Voice use routes to the other one' : missing;
    return apiCandidate(id, model, undefined, off ?? other);
  };
  return [candidate('gpt-realtime', 'gpt-realtime-2.1'), candidate('gemini-live', 'gemini-live')];
}

function freeVoice(): VoiceCandidate {
  const model = 'talker';
  return { model, offer: { id: 'talker', model, label: 'Free voice (slower)', paid: 'free', available: true } };
}

function apiCandidate(id: keyof typeof perMinuteUsd, model: string, account?: Account, why?: string): VoiceCandidate {
  const offer: VoiceOffer = {
    id,
    model,
    label: `${engineLabels[id]} · API key`,
    paid: 'api',
    perMinuteUsd: perMinuteUsd[id],
    available: why === undefined,
    ...(why !== undefined && { why }),
    ...(why === realtimeOffText && { off: true }),
  };
  return { ...(account && { account }), model, offer };
}

function byPriority(accounts: readonly Account[], fits: (account: Account) => boolean): Account[] {
  const unusable = ['needs_login', 'error', 'unreachable', 'disabled'];
  return accounts
    .filter((account) => account.enabled && !unusable.includes(account.state) && fits(account))
    .sort((a, b) => a.priority - b.priority);
}
