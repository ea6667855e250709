import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { SecretFolder } from '../../../common/records/secret.ts';
import { inTurns } from '../../../machine/in-turns.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import type { Services } from '../../services.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { catalogInTurns } from './catalog-files/catalog-entries.ts';
import type { RouteOutcome, RouteServices } from './catalog-files/route-file.ts';
import { RouteFile } from './catalog-files/route-file.ts';
import { routeProblemTexts } from './catalog-files/route-problems.ts';

type Counts = Record<RouteOutcome, number>;

const maxFiles = 1000;

export function secretsFolder({ paths }: Pick<Services, 'paths'>): string {
  return join(paths.data, dataEntries.secrets);
}

/** The vault's catalog as `secrets/<route>.md`, where the person and agents name, describe and move entries. */
export class SecretFiles {
  readonly #folder: string;
  readonly #files = new Map<string, RouteFile>();
  #queue: Promise<unknown> = Promise.resolve();
  #isPassQueued = false;
  #stops: (() => void)[] = [];

  constructor(private readonly services: RouteServices & Pick<Services, 'paths' | 'bus'>) {
    this.#folder = secretsFolder(services);
  }

  async start(): Promise<void> {
    const { rootWatcher, secrets, log } = this.services;
    guarded(log, 'secrets folder not made', () => mkdirSync(this.#folder, { recursive: true, mode: 0o700 }));
    this.#stops = [
      rootWatcher.register(dataEntries.secrets, () => this.#queuePass()),
      secrets.observe((id) => {
        if (!secrets.store.hasId(id)) for (const file of this.#files.values()) file.deleted(id);
        this.#queuePass();
      }),
    ];
    log.info('secret files reconciled', await this.reconcileAll());
  }

  /** A queued pass still runs: a file left behind the vault would be taken for an edit at the next start. */
  async stop(): Promise<void> {
    for (const stop of this.#stops.splice(0)) stop();
    await this.#queue;
  }

  reconcileAll(): Promise<Counts | undefined> {
    return this.#enqueue(() => this.#pass());
  }

  missing(): SecretFolder['missing'] {
    return [...this.#files.values()]
      .flatMap((file) => file.unvalued)
      .map(({ id, name, purpose, kind, route, tags }) =>
        dropUndefined<SecretFolder['missing'][number]>({
          id,
          name,
          purpose: purpose || undefined,
          kind,
          route,
          tags: tags.length > 0 ? tags : undefined,
        }),
      )
      .sort((a, b) => a.name.localeCompare(b.name));
  }

  notices(): SecretFolder['notices'] {
    return [...this.#files.values()].flatMap(({ route, document: { notice } }) =>
      notice ? { id: route, problem: notice.problem, text: routeProblemTexts[notice.problem], at: notice.at } : [],
    );
  }

  #queuePass(): void {
    if (this.#isPassQueued) return;
    this.#isPassQueued = true;
    const { secrets, bus } = this.services;
    void this.#enqueue(async () => {
      // The saves of one step, and of a whole import, make one pass.
      await nextRound();
      if (!secrets.captures.isIdle) await secrets.captures.run(async () => {});
      this.#isPassQueued = false;
      await this.#pass();
      bus.emit('secrets.changed', {});
    });
  }

  #enqueue<Result>(task: () => Promise<Result>): Promise<Result | undefined> {
    const result = this.#queue.then(() => guardedAsync(this.services.log, 'secret files not reconciled', task));
    this.#queue = result;
    return result;
  }

  async #pass(): Promise<Counts> {
    const { secrets, log } = this.services;
    // What was saved may be nowhere else any more.
    await secrets.options.db.onDisk();
    const counts = { written: 0, same: 0, taken: 0, problem: 0, missing: 0, skipped: 0 };
    let catalog = await inTurns(catalogInTurns(secrets));
    const inVault = [...catalog.values()].map(({ route }) => route);
    for (const route of [...new Set([...inVault, ...this.#routesOnDisk(), ...this.#files.keys()])].sort()) {
      // A route becomes a path, and rows also come from backups and other PCs.
      if (!isRoute(route)) continue;
      const file = this.#files.get(route) ?? new RouteFile(this.services, this.#folder, route);
      this.#files.set(route, file);
      const reconcile = () => file.reconcile(catalog);
      const outcome = (await guardedAsync(log, 'secret file not written', reconcile, { route })) ?? 'problem';
      counts[outcome]++;
      if (outcome === 'taken' || outcome === 'problem') catalog = await inTurns(catalogInTurns(secrets));
    }
    return counts;
  }

  #routesOnDisk(): string[] {
    const names = (attempt(() => readdirSync(this.#folder)) ?? []).filter((name) => name.endsWith('.md'));
    return names
      .sort()
      .slice(0, maxFiles)
      .map((name) => name.slice(0, -'.md'.length));
  }
}

function isRoute(name: string): boolean {
  return /^[a-z][a-z0-9-]{0,39}$/.test(name);
}
