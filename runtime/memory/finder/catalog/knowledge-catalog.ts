import { attempt } from '../../../../common/attempt.ts';
import { errorText } from '../../../../common/errors.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import { SimilarWorkIndex } from '../../../tasks/similar/similar-work-index.ts';
import { describeEntries } from './describe-entries.ts';
import type { KnowledgeEntry } from './knowledge-entry.ts';
import { entryText, projectEntries, projectPrefix, skillEntry } from './knowledge-entry.ts';

const syncEveryMs = 10 * minuteMs;

/** What an agent knows beside its memory: all skills, and the files of its home project. It fills at its first use. */
export class KnowledgeCatalog {
  #skills: { signature: string; entries: KnowledgeEntry[] } | undefined;
  #index: SimilarWorkIndex | undefined;
  #dirty = true;
  #lastSync = -Infinity;
  #sync: Promise<void> | undefined;
  readonly #describedProjects = new Set<string>();

  constructor(private readonly services: Services) {
    services.bus.on('skills.changed', () => this.markDirty());
  }

  /** The next search describes new skills at once. */
  markDirty(): void {
    this.#dirty = true;
  }

  /** Also the skills that the agent does not see. */
  entries(agentId: string): KnowledgeEntry[] {
    return [
      ...(attempt(() => this.#skillEntries()) ?? []),
      ...(attempt(() => projectEntries(this.services, agentId)) ?? []),
    ];
  }

  /** The index, holding these entries and no others. */
  indexOf(entries: readonly KnowledgeEntry[]): SimilarWorkIndex {
    this.#index ??= new SimilarWorkIndex();
    this.#index.sync(
      entries.map((entry) => ({
        id: entry.key,
        version: `${entry.sha}|${entry.description}`,
        text: () => ({
          title: entry.title.replace(/[-_/]/g, ' '),
          description: entry.description,
          body: entryText(entry),
        }),
      })),
    );
    return this.#index;
  }

  /** Has a helper model describe a few entries, when that is due. Never rejects; a search does not wait for it. */
  syncDescriptions(agentId: string): Promise<void> {
    const { clock, log, agentCore } = this.services;
    if (this.#sync) return this.#sync;
    const home = agentCore.homes.usable(agentId);
    const isNewProject = home !== undefined && !this.#describedProjects.has(projectPrefix(home));
    if (!this.#dirty && !isNewProject && Math.abs(clock.now() - this.#lastSync) < syncEveryMs) return Promise.resolve();
    [this.#dirty, this.#lastSync] = [false, clock.now()];
    if (home) this.#describedProjects.add(projectPrefix(home));
    const dropEntries = () => (this.#skills = undefined);
    this.#sync = describeEntries(this.services, this.entries(agentId), dropEntries)
      .catch((error) => log.debug('catalog sync failed', { error: errorText(error) }))
      .finally(() => (this.#sync = undefined));
    return this.#sync;
  }

  #skillEntries(): KnowledgeEntry[] {
    const skills = this.services.skills.every();
    const signature = skills.map(({ path, updatedAt }) => `${path}@${updatedAt}`).join('|');
    if (this.#skills?.signature !== signature) {
      this.#skills = { signature, entries: skills.flatMap((skill) => skillEntry(this.services, skill) ?? []) };
    }
    return this.#skills.entries;
  }
}
