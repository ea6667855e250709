import { systemId } from '../../../../common/ids.ts';
import type { ImportSummary } from '../../../../common/records/secret.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { ownTopManager } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import { importSecrets } from './import-secrets.ts';
import { differsTag, ownDescription } from './imported-entry.ts';

/** Since when an import by the person has been under way. */
const unsorted = ['secrets', 'unsorted-import'] as const;
const importTag = /^imported from (.+) \S+$/;

type ReviewNeeds = Pick<Services, 'db' | 'kv' | 'agents' | 'wakes' | 'tasks'>;
type NewEntries = Pick<ImportSummary, 'format' | 'tag' | 'added' | 'cards' | 'keys' | 'differing' | 'described'>;

export function newEntryCount({ added, cards, keys }: NewEntries): number {
  return added + cards + keys;
}

export function undescribedCount(summary: NewEntries): number {
  return newEntryCount(summary) - (summary.described ?? 0);
}

/** An agent's plan for naming, describing and checking what was imported. */
export function importReviewText(summary: NewEntries): string {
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

/**
 * Imports what the person gives and has the top manager sort it. Should the app end before the manager has that task, the next
 * start gives it (`reviewCutOffImport`).
 */
export async function importAndReview(
  services: ReviewNeeds & Pick<Services, 'secrets' | 'clock' | 'log'>,
  text: string,
  fileName?: string,
): Promise<ImportSummary> {
  const { secrets, kv, clock, log } = services;
  const now = clock.now();
  kv.set(...unsorted, now, now);
  const summary = await importSecrets(secrets, text, { fileName, now }).catch((error: unknown) => {
    kv.delete(...unsorted);
    throw error;
  });
  return { ...summary, ...guarded(log, 'import review not given', () => addReviewTask(services, summary)) };
}

/** At a start. What was imported since then tells by its tag where it came from. */
export function reviewCutOffImport(services: ReviewNeeds & Pick<Services, 'secrets'>): void {
  const { kv, secrets } = services;
  const since = kv.get<number>(...unsorted);
  if (since === undefined) return;
  const single = secrets.store.byLabel().filter(({ groupId }) => !groupId);
  const fresh = [...secrets.store.groups(), ...single].filter(({ createdAt }) => createdAt >= since);
  const tag = fresh.flatMap(({ tags }) => tags).find((each) => importTag.test(each)) ?? '';
  const entries = fresh.filter(({ tags }) => tags.includes(tag));
  const ofKind = (kind: string) => entries.filter((entry) => entry.kind === kind && !('groupId' in entry)).length;
  const [added, cards] = [ofKind('login'), ofKind('card')];
  addReviewTask(services, {
    format: importTag.exec(tag)?.[1] ?? '',
    tag,
    added,
    cards,
    keys: entries.length - added - cards,
    differing: entries.filter(({ tags }) => tags.includes(differsTag)).length,
    described: entries.filter(({ description }) => ownDescription({ description: description ?? '' })).length,
  });
}

function addReviewTask(
  { db, kv, agents, tasks, wakes }: ReviewNeeds,
  entries: NewEntries,
): Pick<ImportSummary, 'reviewTaskId' | 'reviewer'> {
  return db.tx(() => {
    kv.delete(...unsorted);
    const count = undescribedCount(entries);
    const manager = ownTopManager({ agents });
    if (count === 0 || !manager) return {};
    const origin = { source: 'secrets-import', label: `Import from ${entries.format}` };
    const { id: taskId } = tasks.create({
      title: `Sort the ${countOf(count, 'imported entry', 'imported entries')}`,
      notes: importReviewText(entries),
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
    wakes.wake({ ...about, reason: 'task', coalesceKey: `task:${taskId}` });
    return { reviewTaskId: taskId, reviewer: manager.name };
  });
}
