import { canonicalJson } from '../../../common/canonical-json.ts';
import { effectiveSecurity } from '../../../common/security/effective-security.ts';
import { stillOpen } from '../../../common/security/open-places.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { personName } from '../../visibility/member-names.ts';
import { withChangeAuthor } from '../changes/change-author.ts';
import { everythingAsks } from '../gate/colleague-rights.ts';
import { type AnyGrant, grantLike, grantsByKey, replaceGrant, staysWithout } from '../lasting-grants/lasting-grants.ts';

const ns = 'security.opened';

type Needs = Pick<Services, 'clock' | 'db' | 'kv' | 'settings' | 'numbers' | 'agents' | 'people'>;
type Section = Partial<SecuritySettings>;
type Change<Changed> = { before?: Changed; after: Changed };

interface Opened {
  section: Change<Section>;
  grants: Change<AnyGrant>[];
}

interface Noted {
  /** The same for another answer that opens the same. */
  matter: string;
  opened: Opened[];
}

/** Notes under a request's to-do what the person's answer opens, in the settings and beside them: it ends with that answer. */
export function notingOpened<Given>(
  services: Needs,
  { todoId, matter }: { todoId: string | undefined; matter: string },
  answer: () => Given,
): Given {
  const { db, kv, clock, settings } = services;
  const [before, grantsBefore] = [securitySettings(settings.get()), grantsByKey(services)];
  return db.tx(() => {
    const given = answer();
    const after = securitySettings(settings.get());
    const grants = [...grantsByKey(services)]
      .map(([key, grant]) => ({ before: grantsBefore.get(key), after: grant }))
      .filter((change) => !isSame(change.before, change.after));
    const now = clock.now();
    kv.deleteOlder(ns, now - dayMs);
    const opened = grants.length > 0 || !isSame(before, after) ? [{ section: { before, after }, grants }] : [];
    const isNoted = opened.length > 0 || noted(services).some((one) => one.matter === matter);
    if (todoId && isNoted) kv.set(ns, todoId, { matter, opened } satisfies Noted, now);
    return given;
  });
}

/**
 * The answer was taken back. What others have opened since stays, and all of it while another answer opens the same. Gives what
 * agents are still not asked about.
 */
export function closeOpened(services: Needs, todoId: string): string[] {
  const { db, kv, settings } = services;
  return db.tx(() => {
    const given = noted(services).find(({ key }) => key === todoId);
    if (!given) return [];
    kv.delete(ns, todoId);
    const { matter, opened } = given;
    const other = noted(services).find((one) => one.matter === matter);
    if (other) {
      kv.set(ns, other.key, { matter, opened: [...opened, ...other.opened] } satisfies Noted, other.updatedAt);
      return ['another answer of yours allows the same'];
    }
    for (const one of opened.toReversed()) close(services, one);
    const now = effectiveSecurity(settings.get());
    const stays = opened.flatMap(({ section, grants }) => [
      ...stillOpen(openedIn(section), now),
      ...grants.flatMap((change) => [...staysForPeople(services, change), ...staysWithout(services, change.after)]),
    ]);
    return [...new Set(stays)];
  });
}

function noted({ kv }: Needs): (Noted & { key: string; updatedAt: number })[] {
  return kv.list<Noted>(ns).flatMap(({ key, value, updatedAt }) => {
    // Versions before 0.3.60 kept the change alone.
    const opened = value && 'section' in value ? [value as unknown as Opened] : value?.opened;
    return opened ? { key, updatedAt, matter: value?.matter ?? key, opened } : [];
  });
}

function close(services: Needs, opened: Opened): void {
  const { settings } = services;
  for (const { before, after } of opened.grants) {
    const now = grantLike(services, after);
    if (now) replaceGrant(services, now, closedGrant(now, { before, after }));
  }
  const section = closed(securitySettings(settings.get()), opened.section);
  if (Object.keys(section).length === 0) return;
  const patch = { security: section };
  withChangeAuthor({ kind: 'person', name: personName(services) }, patch, () => settings.update(patch));
}

/** One grant holds all that was opened for them. */
function staysForPeople(services: Needs, { before, after }: Change<AnyGrant>): string[] {
  const left = grantLike(services, after);
  if (after.kind !== 'people' || left?.kind !== 'people') return [];
  const was = before?.kind === 'people' ? before.given.opened : undefined;
  const opened = openedIn({ before: was, after: after.given.opened ?? {} });
  return stillOpen(opened, { ...everythingAsks, ...left.given.opened });
}

/** What the change has added to the settings. */
function openedIn({ before = {}, after }: Change<Section>): Section {
  const was = new Map<string, unknown>(Object.entries(before));
  const added = Object.entries(after).flatMap(([name, value]) => {
    const known = was.get(name);
    if (isSame(known, value)) return [];
    return [[name, Array.isArray(value) && Array.isArray(known) ? value.filter((one) => !known.includes(one)) : value]];
  });
  return Object.fromEntries(added);
}

/** What these people may may have been widened since; any other grant is one yes. */
function closedGrant(now: AnyGrant, { before, after }: Change<AnyGrant>): AnyGrant | undefined {
  if (now.kind !== 'people' || after.kind !== 'people') return before;
  const was = before?.kind === 'people' ? before.given.opened : undefined;
  const change = { before: was ?? {}, after: after.given.opened ?? {} };
  return {
    ...now,
    given: { ...now.given, opened: { ...now.given.opened, ...closed(now.given.opened ?? {}, change) } },
  };
}

/** The keys that the change had opened, as they are without it. */
function closed(now: Section, { before = {}, after }: Change<Section>): Section {
  const values = (section: Section) => new Map<string, unknown>(Object.entries(section));
  const [is, was] = [values(now), values(before)];
  const changed = [...values(after)].filter(([name, value]) => !isSame(was.get(name), value));
  const lists = changed.flatMap(([name, value]) => {
    const [listed, earlier, present] = [value, was.get(name), is.get(name)].map((list) =>
      Array.isArray(list) ? list : [],
    );
    const left = present?.filter((place) => !listed?.includes(place) || earlier?.includes(place)) ?? [];
    return Array.isArray(value) ? [{ name, left, isUsed: left.length > (earlier?.length ?? 0) }] : [];
  });
  // "Only chosen places" goes on while others were chosen since.
  const isUsed = lists.some((list) => list.isUsed);
  const others = changed.filter(([name, value]) => !Array.isArray(value) && !isUsed && isSame(is.get(name), value));
  return Object.fromEntries([
    ...lists.map(({ name, left }) => [name, left]),
    ...others.map(([name]) => [name, was.get(name)]),
  ]);
}

function isSame(one: unknown, other: unknown): boolean {
  return canonicalJson(one ?? null) === canonicalJson(other ?? null);
}
