import { join } from 'node:path';
import { compareVersions, isVersion } from '../../../common/compare-versions.ts';
import { origins } from '../../../common/origin.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { guarded } from '../../../machine/log/log.ts';
import { companySetUp } from '../../devices/company-set-up.ts';
import { ownTopManager } from '../../org/agents/own-agents.ts';
import type { Services } from '../../services.ts';
import { ownersWords } from '../../visibility/whose-words.ts';
import { lastRunVersion } from './start-notice.ts';

/** Wakes the personal manager with the release notes since the version that ran last. Says whether it did. */
export function sendUpdateNote(services: Services, version: string): boolean {
  return guarded(services.log, 'update note not sent', () => wakeManager(services, version)) ?? false;
}

function wakeManager(services: Services, version: string): boolean {
  const previous = lastRunVersion(services);
  if (previous === version || !companySetUp(services)) return false;
  const sections = releaseSections(
    readFileSync(join(services.paths.resources, 'updates.md'), 'utf8'),
    previous,
    version,
  );
  const manager = ownTopManager(services);
  if (sections.length === 0 || !manager || services.pcs.agentElsewhere(manager.id)) return false;

  const person = services.settings.get().profile.name.trim() || 'the person';
  services.wakes.wake({
    agentId: manager.id,
    wokenBy: ownersWords,
    reason: 'event',
    coalesceKey: `update-note:${version}`,
    origin: { source: origins.system.source, label: `Update to ${version}` },
    note: [opening(previous, version, person), ...sections].join('\n\n'),
  });
  const fields = { agentId: manager.id, from: previous ?? null, to: version, sections: sections.length };
  services.log.info('update note: personal manager woken', fields);
  return true;
}

function opening(previous: string | undefined, version: string, person: string): string {
  return [
    previous ? `Tamsel on this PC moved from ${previous} to ${version}.` : `Tamsel on this PC runs ${version} now.`,
    'The new code handles what comes from now on; what an older version already left in our company – data it got wrong, and what we set up to work around its faults – stays until I put it right.',
    'Each point below says how such a leftover shows, how I check for it and how I fix it.',
    `I check our company for each with my own tools and set right what I find – what is already right I leave as it is, and where only ${person} can tell what was meant, I ask in one line.`,
  ].join(' ');
}

/** The sections of `updates.md` that are news after `previous`, newest first; without one, only that of `version`. */
export function releaseSections(notes: string, previous: string | undefined, version: string): string[] {
  const isNews = (each: string) =>
    previous && isVersion(previous)
      ? compareVersions(each, previous) > 0 && compareVersions(each, version) <= 0
      : compareVersions(each, version) === 0;
  return notes
    .split(/^(?=## )/m)
    .map((section) => ({ version: /^## (.*)/.exec(section)?.[1] ?? '', text: section.trim() }))
    .filter((section) => isNews(section.version))
    .sort((a, b) => compareVersions(b.version, a.version))
    .map(({ text }) => text);
}
