import { batch, signal } from '@preact/signals';
import { managersAbove } from '../../../../common/org/reporting-chain.ts';
import { agentRecords } from '../../data/organisation.ts';
import { steadyList } from '../../data/steady-list.ts';
import { readLocalJson, writeLocal } from '../../foundation/storage/local-store.ts';
import { selectedAgentId } from '../team-selection.ts';

const storageKey = 'ot.teamExpanded';

/** Those above the selected agent, up to the first person. */
const selectedAncestors = steadyList(() => {
  const agent = agentRecords.get(selectedAgentId.value ?? '');
  if (!agent) return [];
  return [agent, ...managersAbove(agent, (id) => agentRecords.get(id))].flatMap(({ managerId }) => managerId ?? []);
});

/** Which branches of one list are open. What is unfolded by hand is stored; what is folded lasts as long as the list. */
export class TeamFolds {
  readonly #unfolded = signal(readTeamExpanded());
  readonly #folded = signal<readonly string[]>([]);

  isOpen(id: string): boolean {
    return (
      !this.#folded.value.includes(id) && (this.#unfolded.value.includes(id) || selectedAncestors.value.includes(id))
    );
  }

  toggle(id: string): void {
    const [from, to] = this.isOpen(id) ? [this.#unfolded, this.#folded] : [this.#folded, this.#unfolded];
    batch(() => {
      from.value = from.value.filter((other) => other !== id);
      to.value = [...new Set([...to.value, id])];
    });
    writeLocal(storageKey, JSON.stringify(this.#unfolded.value));
  }
}

function readTeamExpanded(): readonly string[] {
  const stored = readLocalJson(storageKey);
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
}
