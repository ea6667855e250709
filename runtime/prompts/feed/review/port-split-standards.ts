import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import { reviewingLead } from './offer-to-lead.ts';
import { readOwnCopy, saveReferenceCopy } from './text-copies.ts';

/** Nothing reads a company's copies of the two former team standards any more: the lead folds them into the one. */
export function portSplitStandards(services: Services): void {
  for (const name of ['standard-agent', 'standard-manager']) {
    guarded(services.log, 'old standard copy not ported', () => port(services, name), { text: name });
  }
}

function port(services: Services, name: string): void {
  const { paths, promptTexts, wakes, rootWatcher } = services;
  const file = join(paths.data, dataEntries.prompts, `${name}.md`);
  const text = readOwnCopy(file);
  const lead = text && reviewingLead(services);
  if (!lead) return;
  const copy = saveReferenceCopy(services, `${name}-before-one-standard`, text);
  wakes.wake({
    agentId: lead.id,
    wokenBy: ownersWords,
    reason: 'review',
    coalesceKey: `prompt-update:${name}:one-standard`,
    origin: { source: `system-prompt:${name}`, label: 'System prompt update: one standard' },
    note: [
      `The team's two standard texts (one for those who lead, one for everyone else) became one: prompts/standard.md, with parts only for those who lead. My team had its own version of ${name}; I kept it at ${copy}.`,
      `I compare it with the new standard. Where ours said something on purpose, I write our own ${promptTexts.companyFile('standard')} – the new standard with those lines changed (the skill system-prompt shows how); where it only said what the old standard said, I leave it.`,
    ].join('\n'),
  });
  // Last: a crash before this line repeats the step, and the wake joins the one that waits.
  rmSync(file);
  rootWatcher.wrote(file);
}
