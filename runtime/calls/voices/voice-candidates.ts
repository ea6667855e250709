import { attempt } from '../../../common/attempt.ts';
import { coolingState } from '../../../common/models/accounts/blocked.ts';
import { allowedAccounts, isPaidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import { pinnedRouting } from '../../../common/models/routing-choice.ts';
import type { VoiceEngineChoice } from '../../../common/settings/choices.ts';
import { timeOrDayTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';
import { realtimeProfile } from './realtime-profile.ts';
import { realtimeRoute, realtimeRouteError } from './realtime-route.ts';
import type { VoiceCandidate } from './voice-engine.ts';
import { voiceOffers } from './voice-offers.ts';

/** Every voice as it could be opened at this moment, beside those that are open. */
export function voiceCandidates(
  services: Pick<Services, 'accounts' | 'catalog' | 'settings' | 'clock'>,
  open: readonly Pick<VoiceCandidate, 'account' | 'offer'>[],
): VoiceCandidate[] {
  const { accounts, settings, clock } = services;
  const now = clock.now();
  const { realtime } = settings.get().voice;
  const route = realtimeRoute(services);
  return voiceOffers({
    accounts: attempt(() => accounts.list()) ?? [],
    realtime,
    pick: pickedVoice(services, route),
    route,
    routeLocked: !route && isPaidUseOffError(realtimeRouteError(services)),
    mayBill: (account) => allowedAccounts(settings, [account], now).length > 0,
    liveOn: ({ id }) => open.filter(({ offer, account }) => offer.id === 'codex-live' && account?.id === id).length,
    held(account) {
      const block = coolingState(account, now);
      return (
        block && `${block.limited ? 'limit' : 'cooling'} until ${timeOrDayTime(block.until, personZone(services), now)}`
      );
    },
  });
}

/** What the person has picked for calls: a voice, or a model for voice conversations. */
export function pickedVoice(
  services: Pick<Services, 'accounts' | 'catalog' | 'settings' | 'clock'>,
  route = realtimeRoute(services),
): VoiceEngineChoice {
  const { voice, routing } = services.settings.get();
  if (voice.engine !== 'auto') return voice.engine;
  const pinned = pinnedRouting(routing, 'voice');
  if (pinned === 'local') return 'talker';
  return (pinned && route && realtimeProfile(route.account)?.engine) || 'auto';
}
