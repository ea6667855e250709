import { attempt } from '../../../common/attempt.ts';
import { accountReady, coolingState } from '../../../common/models/accounts/blocked.ts';
import { allowedAccounts, isPaidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import { socketVoiceOf } from '../../../common/models/realtime-voices.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import { type Account, hasKey } from '../../../common/records/account.ts';
import {
  type VoiceCandidate,
  type VoiceEngineId,
  type VoiceOffer,
  voiceEngineLabels,
} from '../../../common/records/voice-offer.ts';
import type { VoiceEngineChoice } from '../../../common/settings/choices.ts';
import { timeOrDayTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { type RealtimeRoute, realtimeRoute, realtimeRouteError, socketEngineOf } from './realtime-route.ts';
import { voiceTraits } from './voice-offers.ts';

type OfferServices = Pick<Services, 'accounts' | 'catalog' | 'settings' | 'clock'>;
type OpenVoices = readonly Pick<VoiceCandidate, 'account' | 'offer'>[];

const realtimeOffText = 'realtime voice is off (pick its account for Voice conversation in Settings › Models)';
const voicesOfLogin = 2;

/** Every voice, with why it cannot run now beside those that are open. The first available one is taken. */
export function voiceCandidates(services: OfferServices, open: OpenVoices): VoiceCandidate[] {
  const accounts = (attempt(() => services.accounts.list()) ?? []).sort((a, b) => a.priority - b.priority);
  const route = realtimeRoute(services);
  const pick = pickedVoice(services, route);
  const offers = Object.values({
    'codex-live': planVoice(services, accounts, open),
    'gpt-live': keyVoice(services, accounts),
    'gpt-realtime': socketVoice(services, accounts, route, 'gpt-realtime', 'gpt-realtime-2.1'),
    'gemini-live': socketVoice(services, accounts, route, 'gemini-live', 'gemini-live'),
    talker: freeVoice(),
  } satisfies Record<VoiceEngineId, VoiceCandidate>);
  const picked = offers.find(({ offer }) => offer.available && offer.id === pick);
  return picked ? [picked, ...offers.filter((one) => one !== picked)] : offers;
}

/** What the person has picked for calls: a voice, or a model for voice conversations. */
export function pickedVoice(services: OfferServices, route = realtimeRoute(services)): VoiceEngineChoice {
  const { voice, routing } = services.settings.get();
  if (voice.engine !== 'auto') return voice.engine;
  const pinned = pinnedRouting(routing, 'voice');
  if (pinned === 'local') return 'talker';
  return (pinned && route?.engine) || 'auto';
}

/** A voice of a device that asked for one over this runtime's socket. */
export function socketOffer({ account, engine, model }: RealtimeRoute): VoiceCandidate {
  return apiCandidate(engine, model, account);
}

function planVoice(services: OfferServices, accounts: readonly Account[], open: OpenVoices): VoiceCandidate {
  const now = services.clock.now();
  const held = (login: Account) => {
    const block = coolingState(login, now);
    return (
      block && `${block.limited ? 'limit' : 'cooling'} until ${timeOrDayTime(block.until, personZone(services), now)}`
    );
  };
  const openOn = ({ id }: Account) =>
    open.filter(({ offer, account }) => offer.id === 'codex-live' && account?.id === id);
  const known = accounts.filter((one) => one.provider === 'codex' && one.planVoice === true && !!one.home);
  const logins = known.filter(accountReady);
  const free = logins.filter((login) => held(login) === undefined);
  const chosen = free.find((login) => openOn(login).length < voicesOfLogin);
  const [first] = logins;
  const why = !first
    ? (whyNotReady(known) ?? 'turn on "Live voice with my ChatGPT plan" on your ChatGPT account')
    : free.length > 0
      ? `${voicesOfLogin} calls already run on this login`
      : held(first);
  const id = 'codex-live';
  const model = 'gpt-live-1.1-codex';
  const label = `${voiceEngineLabels[id]} · your plan`;
  const offer: VoiceOffer = { id, model, label, paid: 'plan', unofficial: true, available: chosen !== undefined };
  if (!chosen) Object.assign(offer, { why }, !known.some(isOn) && { off: true });
  const account = chosen ?? first ?? known.find(isOn);
  return { ...(account && { account }), offer };
}

function keyVoice({ settings, clock }: OfferServices, accounts: readonly Account[]): VoiceCandidate {
  const known = accounts.filter((account) => account.provider === 'openai' && hasKey(account));
  const keys = known.filter(accountReady);
  const [billable] = allowedAccounts(settings, keys, clock.now());
  const missing = keys.length > 0 ? 'paid use is off' : (whyNotReady(known) ?? 'needs an OpenAI API key');
  const why = isRealtimeOff(settings) ? realtimeOffText : billable ? undefined : missing;
  return apiCandidate('gpt-live', 'gpt-live-1.1', billable ?? keys[0] ?? known.find(isOn), why);
}

function socketVoice(
  services: OfferServices,
  accounts: readonly Account[],
  route: RealtimeRoute | undefined,
  id: RealtimeRoute['engine'],
  model: string,
): VoiceCandidate {
  const off = isRealtimeOff(services.settings) ? realtimeOffText : undefined;
  if (route?.engine === id) return apiCandidate(id, route.model, off ? undefined : route.account, off);
  const known = accounts.filter((account) => hasKey(account) && socketVoiceOf(account.provider)?.engine === id);
  if (known.some((account) => accountReady(account) && socketEngineOf(account)))
    return apiCandidate(id, model, undefined, off ?? whyNoRoute(services, route));
  return apiCandidate(id, model, known.find(isOn), off ?? whyNotReady(known) ?? neededKeys[id]);
}

const neededKeys = { 'gpt-realtime': 'needs an OpenAI API key', 'gemini-live': 'needs a Google API key' } as const;

function whyNoRoute(services: OfferServices, route: RealtimeRoute | undefined): string {
  if (route) return 'the Voice use routes to the other one';
  return isPaidUseOffError(realtimeRouteError(services)) ? 'paid use is off' : 'the Voice use routes elsewhere';
}

/** A voice whose account the person has switched off is not missed. */
function isOn({ enabled }: Account): boolean {
  return enabled;
}

/** One of them is there, and cannot run: whoever reads so should not look for another one. Colleagues in a call read it, too. */
function whyNotReady(known: readonly Account[]): string | undefined {
  const first = known.find(isOn) ?? known[0];
  if (!first) return undefined;
  const { enabled, auth, state } = first;
  if (!enabled) return 'its account is switched off in Settings › Models';
  if (state !== 'needs_login') return 'its account does not answer now';
  return auth === 'cli' ? 'sign in to its account again in Settings › Models' : 'its key was refused';
}

function freeVoice(): VoiceCandidate {
  const id = 'talker';
  return { offer: { id, model: id, label: 'Free voice (slower)', paid: 'free', available: true } };
}

type VoiceOnKey = {
  [Id in VoiceEngineId]: (typeof voiceTraits)[Id]['perMinuteUsd'] extends number ? Id : never;
}[VoiceEngineId];

function apiCandidate(id: VoiceOnKey, model: string, account?: Account, why?: string): VoiceCandidate {
  const offer: VoiceOffer = {
    id,
    model,
    label: `${voiceEngineLabels[id]} · API key`,
    paid: 'api',
    perMinuteUsd: voiceTraits[id].perMinuteUsd,
    available: why === undefined,
    ...(why !== undefined && { why }),
    ...(why === realtimeOffText && { off: true }),
  };
  return { ...(account && { account }), offer };
}

function isRealtimeOff(settings: OfferServices['settings']): boolean {
  return settings.get().voice.realtime !== 'auto';
}
