import { errorText } from '../../../../common/errors.ts';
import { countOf, firstChars } from '../../../../common/text/cut-text.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { sha256Hex } from '../../../storage/devices/encodings.ts';
import type { FileVersion } from './file-version.ts';
import type { Mirror } from './mirror.ts';
import type { MirrorEntries } from './mirror-entries.ts';

export interface Asked {
  /** Of the agent or area that these files belong to: one question at a time for each. */
  id: string;
  mirror: Mirror;
  entries: MirrorEntries;
  /** Whether that version needs a yes here. */
  needsYes(path: string, version: FileVersion): boolean;
  /** The beginning of a new text, for the question. */
  textOf(path: string, version: FileVersion): Promise<string>;
}

const maxShown = 40;

/**
 * What another PC of the person's has changed and this one would obey waits for a yes, where agents of this PC would have to
 * ask as well. One question names all that waits.
 */
export class AskToTake {
  readonly #asking = new Set<string>();
  #isStopped = false;

  constructor(private readonly services: Services) {}

  stop(): void {
    this.#isStopped = true;
  }

  async ask(asked: Asked): Promise<void> {
    if (this.#asking.has(asked.id)) return;
    this.#asking.add(asked.id);
    await guardedAsync(this.services.log, 'synced files not asked about', () => this.#askFor(asked), { id: asked.id });
    this.#asking.delete(asked.id);
  }

  async #askFor(asked: Asked): Promise<void> {
    const { security, clock } = this.services;
    for (let waiting = waitingIn(asked); waiting.length > 0 && !this.#isStopped; waiting = waitingIn(asked)) {
      const names = waiting.map(([path]) => path);
      const step = { agentId: `sync:${asked.id}`, runId: undefined, capability: 'setup' } as const;
      // Nobody may open this here, so it goes on waiting.
      if (security.check(step) === 'closed') return;
      const fingerprint = fingerprintOf(waiting);
      const since = clock.now();
      const answer = await security.gate({
        ...step,
        agentName: 'Your other PC',
        summary: `Take over ${firstChars(names[0] ?? '', 200)}${names.length > 1 ? ` and ${countOf(names.length - 1, 'more file')}` : ''}`,
        given: await this.#shown(asked, waiting),
        fingerprint,
        readAgain: async () => fingerprintOf(waitingIn(asked)),
      });
      if (answer.ok) {
        for (const [path, version] of waiting)
          await asked.mirror.take(path, version, undefined, true).catch((error) => {
            this.services.log.info('synced file not taken', { path, error: errorText(error) });
          });
        return;
      }
      const isOpen = security.requests().some(({ agentId }) => agentId === step.agentId);
      if (!isOpen && fingerprintOf(waitingIn(asked)) === fingerprint) refuse(asked, waiting);
      // Without a wait the question would be put again and again.
      if (!isOpen || clock.now() === since) return;
    }
  }

  async #shown(asked: Asked, waiting: readonly [string, FileVersion][]): Promise<string> {
    const texts: string[] = [];
    for (const [path, version] of waiting.slice(0, maxShown)) {
      const text = version.sha ? await asked.textOf(path, version) : '(removed)';
      texts.push(`${path}\n${text}`);
    }
    if (waiting.length > maxShown)
      texts.push(
        waiting
          .slice(maxShown)
          .map(([path]) => path)
          .join('\n'),
      );
    return texts.join('\n\n');
  }
}

function waitingIn({ entries, needsYes }: Asked): [string, FileVersion][] {
  return entries.paths().flatMap((path) => {
    const { waits, isRefused } = entries.get(path) ?? {};
    return waits && !isRefused && needsYes(path, waits) ? [[path, waits] as [string, FileVersion]] : [];
  });
}

function fingerprintOf(waiting: readonly [string, FileVersion][]): string {
  return `sync ${sha256Hex(JSON.stringify(waiting.map(([path, { sha }]) => [path, sha])))}`;
}

function refuse({ entries }: Asked, waiting: readonly [string, FileVersion][]): void {
  for (const [path] of waiting) {
    const entry = entries.get(path);
    if (entry) entries.put(path, { ...entry, isRefused: true });
  }
}
