// What the person's answers have opened beside the settings, until they take it back in Settings › Security.
import type { GrantKind, LastingGrant } from '../../../common/records/lasting-grant.ts';
import { extentOf, longestLoginMs, type YesChoice } from '../../../common/records/security-request.ts';
import { effectiveSecurity } from '../../../common/security/effective-security.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { joined } from '../../../common/text/wording.ts';
import { hourMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { everythingAsks } from '../gate/colleague-rights.ts';
import type { LoginPass } from '../gate/gate-request.ts';
import type { Rights } from '../security-verdict.ts';
import {
  type Crowd,
  crowdOf,
  type Granted,
  type GrantServices,
  isFromLeading,
  kinds,
  type Places,
  placesOf,
} from './grant-kinds.ts';

const ns = 'security.grants';

interface Kept<Kind extends GrantKind> {
  kind: Kind;
  given: Granted[Kind];
  places: Places;
  /** Absent for one that lasts. */
  until?: number;
}

export type AnyGrant = { [Kind in GrantKind]: Kept<Kind> }[GrantKind];

export function grantOf<Kind extends GrantKind>(
  services: GrantServices,
  kind: Kind,
  asked: Granted[Kind],
): Granted[Kind] | undefined {
  const kept = services.kv.get<Kept<Kind>>(ns, keyOf(services, kind, asked));
  return kept && isNow(services, kept) ? kept.given : undefined;
}

export function grantsNow<Kind extends GrantKind>(services: GrantServices, kind: Kind): Granted[Kind][] {
  const kept = keptGrants(services).filter(
    ({ key, value }) => isNow(services, value) && isAsGiven(services, key, value),
  );
  return kept.flatMap(({ value }) => (value.kind === kind ? (value.given as Granted[Kind]) : []));
}

/** One that holds longer is not cut short by a later answer. */
export function keepGrant<Kind extends GrantKind>(
  services: GrantServices,
  kind: Kind,
  given: Granted[Kind],
  forMs = Number.POSITIVE_INFINITY,
): void {
  const key = keyOf(services, kind, given);
  const known = services.kv.get<AnyGrant>(ns, key);
  const now = services.clock.now();
  const until = Number.isFinite(forMs) ? now + forMs : undefined;
  const isLonger = until !== undefined && (known?.until === undefined || known.until > until);
  if (known && isLonger && isNow(services, known)) return;
  const places = placesOf(services, given);
  services.kv.set(ns, key, { kind, given, places, until } satisfies Kept<Kind>, now);
}

/** The newest first. */
export function lastingGrants(
  services: GrantServices & Pick<Services, 'secrets' | 'apps' | 'settings'>,
): LastingGrant[] {
  return keptGrants(services)
    .filter(({ key, value }) => value.until === undefined && isNow(services, value) && isAsGiven(services, key, value))
    .flatMap(({ key, value, updatedAt }) => {
      const about = told(services, value);
      const stays = listText(staysWithout(services, value));
      const detail = joined('. ', [about?.detail, stays && `Once it is taken back, ${stays}`]);
      return about ? { id: key, ...about, detail, at: updatedAt } : [];
    })
    .sort((one, other) => other.at - one.at);
}

/** What agents are not asked about without it, though it had opened that. */
export function staysWithout<Kind extends GrantKind>(
  services: GrantServices & Pick<Services, 'settings'>,
  { kind, given }: Pick<Kept<Kind>, 'kind' | 'given'>,
): string[] {
  const own = keyOf(services, kind, given);
  const settings = effectiveSecurity(services.settings.get());
  return kinds[kind].stays(services, given, {
    settings,
    granted: (other) => grantsNow(services, other).filter((one) => keyOf(services, other, one) !== own),
  });
}

export function grantsByKey(services: Pick<Services, 'kv'>): ReadonlyMap<string, AnyGrant> {
  return new Map(keptGrants(services).map(({ key, value }) => [key, value]));
}

/** The one that is there for the same now. */
export function grantLike(services: GrantServices, { kind, given }: AnyGrant): AnyGrant | undefined {
  return services.kv.get<AnyGrant>(ns, keyOf(services, kind, given));
}

export function replaceGrant(services: GrantServices, { kind, given }: AnyGrant, by: AnyGrant | undefined): void {
  const key = keyOf(services, kind, given);
  if (by) services.kv.set(ns, key, by, services.clock.now());
  else takeBackGrant(services, key);
}

export function takeBackGrant({ kv }: Pick<Services, 'kv'>, id: string): boolean {
  return kv.delete(ns, id);
}

/** The id of a stored login or an app names another one from now on: no yes was given for that. */
export function forgetGrants(services: Pick<Services, 'kv'>, kind: 'login' | 'app' | 'tool', id: string): void {
  for (const { key, value } of keptGrants(services))
    if (value.kind === kind && value.given.id === id) takeBackGrant(services, key);
}

/** Whatever was allowed others with this agent. */
export function forgetGrantsWith(services: Pick<Services, 'kv'>, agentId: string): void {
  for (const { key, value } of keptGrants(services))
    if (crowdOf(value.given)?.agentId === agentId) takeBackGrant(services, key);
}

/** What the owner has allowed these people for good, with this agent. */
export function allowedFor(services: GrantServices, crowd: Crowd): Rights {
  return { ...everythingAsks, ...openedFor(services, crowd) };
}

export function allowFor(services: GrantServices, crowd: Crowd, opened: Partial<SecuritySettings>): void {
  keepGrant(services, 'people', { ...crowd, opened: { ...openedFor(services, crowd), ...opened } });
}

function openedFor(services: GrantServices, crowd: Crowd): Partial<SecuritySettings> | undefined {
  return grantOf(services, 'people', crowd)?.opened;
}

export function isLoginAllowed(services: GrantServices, login: LoginPass, crowd?: Crowd): boolean {
  return sitesOf(login).some((site) => grantOf(services, 'login', { ...login, site, crowd }) !== undefined);
}

/** Of whoever's turn uses it, the gate has asked before. */
export function isLoginAllowedToSome(services: GrantServices, asked: LoginPass): boolean {
  const sites = sitesOf(asked);
  return grantsNow(services, 'login').some(
    ({ id, entry, site }) => id === asked.id && entry === asked.entry && sites.includes(site),
  );
}

function sitesOf({ site, host = site }: LoginPass): string[] {
  return [site, host];
}

export function allowLogin(services: GrantServices, login: LoginPass, by: YesChoice, crowd?: Crowd): void {
  keepGrant(services, 'login', { ...login, crowd }, extentOf(by).loginMs);
}

function keptGrants({ kv }: Pick<Services, 'kv'>) {
  return kv.list<AnyGrant>(ns).flatMap(({ value, ...entry }) => (value ? { ...entry, value } : []));
}

/** One that ends later than any can was given by a clock that was ahead. */
function isNow(services: GrantServices, { given, places, until }: Kept<GrantKind>): boolean {
  const left = until === undefined ? 0 : until - services.clock.now();
  return left >= 0 && left <= longestLoginMs + hourMs && !isFromLeading(services, given, places);
}

/** Those for whom or for what it was given are still the same. */
function isAsGiven<Kind extends GrantKind>(services: GrantServices, key: string, { kind, given }: Kept<Kind>): boolean {
  return key === keyOf(services, kind, given);
}

function keyOf<Kind extends GrantKind>(services: GrantServices, kind: Kind, given: Granted[Kind]): string {
  // As JSON, its ids follow when they move.
  return JSON.stringify([kind, ...kinds[kind].of(services, given)]);
}

function told<Kind extends GrantKind>(
  services: Pick<Services, 'secrets' | 'agents' | 'apps' | 'people'>,
  { kind, given }: Kept<Kind>,
) {
  return kinds[kind].told(services, given);
}
