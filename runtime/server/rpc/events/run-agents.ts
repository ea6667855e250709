import { keepNewest } from '../../../../common/keep-newest.ts';
import type { Services } from '../../../services.ts';
import { textIn } from './topics.ts';

const maxRuns = 512;

/** The agents of the latest runs: an item names only its run, and goes out on its agent's topic. */
export class RunAgents {
  readonly #agentIds = new Map<string, string>();

  constructor(private readonly services: Services) {}

  remember(run: unknown): void {
    this.#agentIds.set(textIn(run, 'id'), textIn(run, 'agentId'));
    keepNewest(this.#agentIds, maxRuns);
  }

  agentOfItem(item: unknown): string | undefined {
    const runId = textIn(item, 'runId');
    return this.#agentIds.get(runId) ?? this.services.runs.get(runId)?.agentId;
  }
}
