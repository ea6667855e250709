import { systemId } from '../../../../common/ids.ts';
import type { ImportSummary } from '../../../../common/records/secret.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { ownTopManager } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import { differsTag } from './imported-entry.ts';

export function newEntryCount({ added, cards, keys }: ImportSummary): number {
  return added + cards + keys;
}

export function undescribedCount(summary: ImportSummary): number {
  return newEntryCount(summary) - (summary.described ?? 0);
}

/** An agent's plan for naming, describing and checking what was imported. */
export function importReviewText(summary: ImportSummary): string {
  const { format, tag, described, differing, added } = summary;
  return [
    `The person imported ${countOf(newEntryCount(summary), 'entry', 'entries')} from ${format} into the secrets catalog. I list them with secrets.list and the query "${tag}", in batches. I never see a value, and use each field by its handle.`,
    described &&
      `${described} came with their own name and description and stay as they are; the ${undescribedCount(summary)} others say "not described" in their description.`,
    `1. I give every entry${described ? ' without a description' : ''} a clear name (the service's name rather than its domain), a description (what the account or key is, what it is for, when to use it, the sign-in page) and tags for the kind of service. Each entry is a section of its route file "<route>.md" in the folder that secrets.list names; its "##" heading is its name, and I edit it there. I tell several logins of one service apart by their account: the service's name, " - " and the account's e-mail address, which the username field's hint in secrets.list shows. I look up sites I don't know. Good names and descriptions are how every agent finds the right entry later.`,
    differing
      ? `2. ${countOf(differing, 'login is', 'logins are')} tagged "${differsTag}": the same site and username are stored with another password. I find out which one works, describe both and say which one is current.`
      : '2. No duplicates with a differing password.',
    added
      ? '3. I check the logins: one sign-in per site in my browser with the handles, one site after the other, then I sign out. No second try after a failure (it can lock an account), no password reset and no action inside the account. A site that asks for a code sent to the person counts as works, needs 2FA (I do not need the code). I add the tag "checked <date>: works", "checked <date>: works, needs 2FA" or "checked <date>: sign-in failed".'
      : '3. No logins to check.',
    '4. I finish with a short report: how many I described, which logins failed or are outdated.',
  ]
    .filter(Boolean)
    .join('\n');
}

/** Gives the top manager the sorting of what the person imported. */
export function addImportReviewTask(
  services: Pick<Services, 'db' | 'agents' | 'wakes' | 'tasks'>,
  summary: ImportSummary,
): ImportSummary {
  const count = undescribedCount(summary);
  const manager = ownTopManager(services);
  if (count === 0 || !manager) return summary;
  const origin = { source: 'secrets-import', label: `Import from ${summary.format}` };
  return services.db.tx(() => {
    const { id: taskId } = services.tasks.create({
      title: `Sort the ${countOf(count, 'imported entry', 'imported entries')}`,
      notes: importReviewText(summary),
      origin,
      plan: [
        'Name and describe every imported entry',
        'Sort out differing duplicates',
        'Check the logins the team will use',
        'Report the result',
      ],
      assigneeKind: 'agent',
      assigneeId: manager.id,
      createdBy: systemId,
    });
    const about = { agentId: manager.id, taskId, origin, wokenBy: ownersWords };
    services.wakes.wake({ ...about, reason: 'task', coalesceKey: `task:${taskId}` });
    return { ...summary, reviewTaskId: taskId, reviewer: manager.name };
  });
}
