import { attempt } from '../../../common/attempt.ts';
import type { Services } from '../../services.ts';
import { sendLibrarySignal, whyNothingIsShared } from './library-signals.ts';

interface UseMark {
  at: number;
  /** The agent was asked to rate the entry. */
  asked?: boolean;
}

const namespace = 'library-used';

/** Each agent signals its use of an entry once. Noting it never fails the caller. */
export function noteLibraryUse(services: Services, agentId: string, entry: string): void {
  if (whyNothingIsShared(services)) return;
  const at = services.clock.now();
  const isFirst = attempt(() => services.kv.insert(namespace, `${agentId}/${entry}`, { at }, at));
  if (isFirst) sendLibrarySignal(services, { kind: 'use', entry }).catch(() => {});
}

/** The oldest first. */
export function unaskedLibraryUses({ kv }: Services, agentId: string): string[] {
  return kv
    .list<UseMark>(namespace, `${agentId}/`)
    .filter(({ value }) => !value?.asked)
    .sort((a, b) => (a.value?.at ?? 0) - (b.value?.at ?? 0))
    .map(({ key }) => key.slice(agentId.length + 1));
}

/** Asks once for each entry that the agent has used. */
export function rateReminder(services: Services, agentId: string): string {
  if (whyNothingIsShared(services)) return '';
  const { kv, clock } = services;
  const entries = unaskedLibraryUses(services, agentId);
  for (const key of entries.map((entry) => `${agentId}/${entry}`)) {
    kv.set(namespace, key, { at: kv.get<UseMark>(namespace, key)?.at ?? 0, asked: true }, clock.now());
  }
  return entries
    .map(
      (entry) =>
        `I used public skill ${entry} on this: library.rate {id, stars, note} – one honest line helps every team.`,
    )
    .join('\n');
}

/** After its rating: a later use signals and asks again. */
export function forgetLibraryUse({ kv }: Services, agentId: string, entry: string): void {
  attempt(() => kv.delete(namespace, `${agentId}/${entry}`));
}
