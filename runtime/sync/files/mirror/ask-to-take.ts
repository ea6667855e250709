import { rm } from 'node:fs/promises';
import { errorText } from '../../../../common/errors.ts';
import type { GateCapability } from '../../../../common/security/security-settings.ts';
import { byteSizeText } from '../../../../common/sizes.ts';
import { countOf, firstChars } from '../../../../common/text/cut-text.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { runForPc } from '../../../visibility/caller.ts';
import type { FileVersion } from './file-version.ts';
import type { Mirror } from './mirror.ts';

interface Asked {
  /** Of the agent or area that these files belong to: one question at a time for each. */
  id: string;
  /** What agents of this PC would be asked about. */
  capability: GateCapability;
  mirror: Mirror;
  /** The path as the person reads it. */
  shown?(path: string): string;
}

const maxShown = 40;
const maxShownBytes = 64 * 1024;

/**
 * What another PC of the person's has changed and this one would obey waits for a yes, where agents of this PC would have to
 * ask as well. One question names all that waits.
 */
export class AskToTake {
  readonly #asking = new Set<string>();
  #isStopped = false;

  constructor(private readonly services: Pick<Services, 'clock' | 'log' | 'numbers' | 'security'>) {}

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
    const { security, clock, numbers } = this.services;
    for (let waiting = waitingIn(asked); waiting.length > 0 && !this.#isStopped; waiting = waitingIn(asked)) {
      const names = waiting.map(([path]) => path);
      const step = { agentId: `sync:${asked.id}`, runId: undefined, capability: asked.capability };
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
        for (const [path, { sha }] of waiting) {
          // Read again: while the person thought, the numbers in it may have moved.
          const version = asked.mirror.tree.entries.get(path)?.waits;
          if (version?.sha !== sha) continue;
          const maker = numbers.device(version.by)?.ref ?? '';
          await runForPc(maker, () => asked.mirror.take(path, version, undefined, true)).catch((error) => {
            this.services.log.info('synced file not taken', { path, error: errorText(error) });
          });
        }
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
      texts.push(`${asked.shown?.(path) ?? path}\n${await textOf(asked.mirror, path, version)}`);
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

function waitingIn({ mirror }: Asked): [string, FileVersion][] {
  return mirror.tree.entries
    .all()
    .flatMap(([path, { waits, isRefused }]): [string, FileVersion][] =>
      waits && !isRefused && mirror.needsYes(path, waits) ? [[path, waits]] : [],
    );
}

function fingerprintOf(waiting: readonly [string, FileVersion][]): string {
  return `sync ${sha256Hex(JSON.stringify(waiting.map(([path, { sha }]) => [path, sha])))}`;
}

function refuse({ mirror: { tree } }: Asked, waiting: readonly [string, FileVersion][]): void {
  for (const [path] of waiting) {
    const entry = tree.entries.get(path);
    if (entry) tree.entries.put(path, { ...entry, isRefused: true });
  }
}

async function textOf(mirror: Mirror, path: string, version: FileVersion): Promise<string> {
  if (!version.sha) return '(removed)';
  if (version.size > maxShownBytes) return `(${byteSizeText(version.size)})`;
  const part = await mirror.host.pull(path, version);
  try {
    return await readFile(part, 'utf8');
  } finally {
    await rm(part, { force: true });
  }
}
