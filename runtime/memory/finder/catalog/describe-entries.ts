import { dayMs, secondMs } from '../../../../common/time/durations.ts';
import { boundAsWork, boundWords, type WordsBound } from '../../../models/helper-calls/bound-words.ts';
import type { StructuredRunner } from '../../../models/helper-calls/structured-runner.ts';
import { structuredRunner } from '../../../models/helper-calls/structured-runner.ts';
import { describeText, storeDescription, wasDescribed } from '../../../prompts/home/describe-text.ts';
import { writeDescription } from '../../../prompts/home/write-description.ts';
import type { Services } from '../../../services.ts';
import { maskText } from '../../../tools/pipeline/masking.ts';
import type { KnowledgeEntry } from './knowledge-entry.ts';
import { entryText } from './knowledge-entry.ts';

const maxPerSync = 6;

/** Nothing while no model is available. */
export function catalogHelperRunner(services: Services, bound: WordsBound): StructuredRunner | undefined {
  const hasModel = services.catalog.status().available > 0;
  return hasModel ? structuredRunner(services, { bound, timeoutMs: 90 * secondMs }) : undefined;
}

/** Writes the line for the first few entries whose author gave none. */
export async function describeEntries(
  services: Services,
  entries: readonly KnowledgeEntry[],
  onDescribed: () => void,
): Promise<void> {
  const waiting = entries
    .filter((entry) => !entry.given && !wasDescribed(services, entry.sha) && !isLeftToLeader(services, entry))
    .slice(0, maxPerSync);
  for (const entry of waiting) {
    const agent = services.agents.get(entry.agentId ?? '');
    const run = catalogHelperRunner(services, agent ? boundWords(services, agent.id) : boundAsWork(services));
    if (!run) return;
    const text = maskText(services, entryText(entry));
    const description = text && (await describeText(run, entry.title, text));
    if (description === undefined) continue;
    storeDescription(services, entry.sha, description);
    if (!description) continue;
    if (entry.writable && writeDescription(entry.path, entry.title, description, entry.sha))
      services.skills.invalidate();
    onDescribed();
  }
}

/** All of the person's PCs have the file: two descriptions would be paid for, and stand beside each other as two versions. */
function isLeftToLeader({ pcs, clock }: Services, { writable, skill }: KnowledgeEntry): boolean {
  return writable === true && pcs.leader() !== undefined && (skill?.updatedAt ?? 0) > clock.now() - dayMs;
}
