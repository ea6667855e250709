import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { joined } from '../../../common/text/wording.ts';
import { clockTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import {
  type InstalledBy,
  type InstallRecord,
  readInstall,
  removeInstall,
} from '../../storage/installs/install-record.ts';
import { personZone } from '../../storage/person-zone.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { isLiveAgentId } from '../../visibility/member-ids.ts';
import { installerLog, installOutcome } from './install-outcome.ts';

interface InstallFollowUp {
  by: InstalledBy;
  note: string;
}

/** What to tell the agent that started an install; nothing when no agent did. */
export function installFollowUp(services: Services, reason = ''): InstallFollowUp | undefined {
  const record = readInstall(services);
  if (!record?.by || !services.host.app.version) return undefined;
  const task = record.by.taskId ? services.tasks.repo.get(record.by.taskId) : undefined;
  const taskId = task && !isClosedStatus(task.status) ? task.id : undefined;
  return { by: { ...record.by, taskId }, note: joined(' ', [followUpNote(services, record), cutText(reason, 500)]) };
}

export function wakeInstaller(services: Services, { by, note }: InstallFollowUp): void {
  const { agentId, runId, conversationId, taskId } = by;
  if (!isLiveAgentId(services, agentId)) return;
  const coalesceKey = `install:${runId || services.clock.now()}`;
  const wokenBy = wordsOfTurn(services, runId);
  services.wakes.wake({ agentId, reason: 'retry', conversationId, taskId, note, coalesceKey, wokenBy });
}

/** The restart that an install announced is not coming. */
export function dropInstall(services: Services, reason = ''): void {
  const followUp = installFollowUp(services, reason);
  removeInstall(services);
  if (followUp) wakeInstaller(services, followUp);
}

function followUpNote(services: Services, record: InstallRecord): string {
  const { version } = services.host.app;
  const zone = personZone(services);
  const now = clockTime(services.clock.now(), zone);
  const install = `the install I started at ${clockTime(record.at, zone)}`;
  const outcome = installOutcome(services, record, version);
  switch (outcome) {
    case 'not-started':
      return `At ${now} Tamsel still runs ${version} – ${install} did not start.`;
    case 'landed':
      return `Tamsel started again at ${now} on ${version} – ${install} landed.`;
    case 'reinstalled':
      return `Tamsel started again at ${now} on ${version} – ${install} was this same version, installed again without an error.`;
    default: {
      outcome satisfies 'failed' | 'blocked';
      const lastLine = cutText(installerLog(services).lines.at(-1) ?? '(no line)', 300);
      return `Tamsel started again at ${now}, still on ${version} – ${install} did not land; update-helper.log ends with: ${lastLine}.`;
    }
  }
}
