import { isPaidAccount } from '../../../common/models/accounts/billing-class.ts';
import { isCliProvider } from '../../../common/models/coding-agents.ts';
import { loginMediaOption } from '../../../common/models/login-media-options.ts';
import { isMediaProvider } from '../../../common/models/providers.ts';
import { routingOf, sttViaPlan } from '../../../common/models/routing-choice.ts';
import type { Account } from '../../../common/records/account.ts';
import { listenOptions } from '../../models/helper-calls/listen-options.ts';
import { staysNearbyOn } from '../../models/routing/policy/bond.ts';
import type { Services } from '../../services.ts';
import { loginPicks, mediaLogins } from '../making/routes/media-logins.ts';
import { mediaRoute } from '../making/routes/media-route.ts';
import { planLoginAccount } from './plan-login.ts';

export type SttWayName = 'plan' | 'listener' | 'login' | 'service' | 'local';

export type SttState = 'ready' | 'missing' | 'off';

/** The ways to hear, in the order in which they are tried. */
export function sttWays(services: Services, { choice } = mediaRoute(services, 'stt')): SttWayName[] {
  const { routing } = services.settings.get();
  const value = routingOf(routing, 'stt');
  if (value === 'off') return [];
  if (value === 'local') return ['local'];
  if (loginMediaOption('stt', value)) return ['login', 'listener', 'service', 'local'];
  if (!sttViaPlan(routing)) return ['service', 'listener', 'local'];
  const account = choice && services.accounts.get(choice.accountId);
  return account && isPaidAccount(account)
    ? ['plan', 'listener', 'login', 'service', 'local']
    : ['plan', 'listener', 'service', 'login', 'local'];
}

/** Those that the person chose for speech, and those that take whatever is to stay at home no further. */
export function waysAtHome({ settings }: Services, ways: readonly SttWayName[]): SttWayName[] {
  const chosen = routingOf(settings.get().routing, 'stt');
  const isChosen = { plan: chosen === 'codex', login: loginMediaOption('stt', chosen) !== undefined };
  return ways.filter((way) => (way !== 'plan' && way !== 'login') || isChosen[way]);
}

/** The coding CLI's login that hears, and where it stands among the ways. */
export function loginWay(services: Services, route = mediaRoute(services, 'stt')) {
  const ways = sttWays(services, route);
  const [pick] = ways.includes('login') ? loginPicks(services, mediaLogins.stt, 'stt').picks : [];
  const isBefore = (way: SttWayName) => ways.indexOf('login') < ways.indexOf(way);
  return pick && { ...pick, beforeListener: isBefore('listener'), beforeService: isBefore('service') || !route.choice };
}

/** Some model can listen without paid use. */
export function listenerReady(services: Services, atHome = false): boolean {
  const { models, free } = listenOptions(services);
  return free && models.some(({ id }) => !atHome || staysNearbyOn(services, id));
}

export function hasTranscriptionEndpoint({ provider }: Account): boolean {
  return !isCliProvider(provider) && !isMediaProvider(provider) && provider !== 'anthropic';
}

export function sttState(services: Services): SttState {
  const { routing } = services.settings.get();
  const route = mediaRoute(services, 'stt');
  if (route.off) return 'off';
  if (services.localSpeech.sttModel()) return 'ready';
  if (routingOf(routing, 'stt') === 'local') return 'missing';
  if ((sttViaPlan(routing) && planLoginAccount(services)) || loginWay(services, route)) return 'ready';
  if (!route.choice) return listenerReady(services) ? 'ready' : 'missing';
  const account = services.accounts.get(route.choice.accountId);
  return account?.enabled && hasTranscriptionEndpoint(account) ? 'ready' : 'missing';
}

/** The same, when neither a service nor a listening model would be asked first. */
export function leadingLogin(services: Services, hasListener: boolean): ReturnType<typeof loginWay> {
  const way = loginWay(services);
  return way?.beforeService && (way.beforeListener || !hasListener) ? way : undefined;
}
