import { dirname, resolve } from 'node:path';
import { systemId } from '../../../../common/ids.ts';
import type { OldProfileNote } from '../../../../common/records/old-profile-note.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { markRestoreOffered, readOldProfileNote } from '../../../../machine/companies/old-profile-note.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import type { Services } from '../../../services.ts';
import { isTooOld } from '../../../storage/data-file/refusals.ts';
import { currentSchema, oldestSchema } from '../../../storage/data-file/schema-version.ts';
import { changeTakeover, readTakeover, reportPath, type TakeoverRecord } from '../../../storage/takeover-record.ts';
import { OldDatabase } from '../take/old-database.ts';
import { bringBackTexts, consentNotes, oldDataOrigin } from './texts.ts';

interface Ask {
  clientId: string;
  title: string;
  notes: string;
  options?: { label: string; value: string }[];
}

/** Asks the person once what is to happen with the rest, and offers the whole folder back once it can be opened. */
export async function askAboutOldData(services: Services, stop?: AbortSignal): Promise<void> {
  const record = readTakeover(services.paths);
  if (!record) return;
  const note = readOldProfileNote(services.paths.data);
  const consentDue = !record.consentTaskId && !record.answer && somethingLeft(record);
  if (!consentDue && (!note || note.restoreOffered)) return;

  // Looking costs a copy of the old database, and data known to be too old would cost one at every start.
  const possible = note !== undefined && !isTooOld(record.schema ?? 0) && (await canBringBack(services, note));
  if (stop?.aborted) return;
  if (consentDue) askConsent(services, record, possible ? note : undefined);
  else if (note) offerBringBack(services, record, note, possible);
}

function somethingLeft({ database, agents, chats, tasks, secrets, left, memory, ...record }: TakeoverRecord): boolean {
  const lists = [agents, secrets.unreadable, secrets.failed, left, Object.keys(memory.keyed)];
  const counts = [chats.count, chats.cut, tasks, ...lists.map(({ length }) => length)];
  return database === 'unreadable' || record.workspaceInside || counts.some((count) => count > 0);
}

/** With `restorable`, bringing that folder back is one of the options. */
function askConsent(services: Services, record: TakeoverRecord, restorable?: OldProfileNote): void {
  const bringBack = restorable && bringBackTexts(restorable.reason);
  const taskId = askPerson(services, {
    clientId: `old-data:ask:${record.at}`,
    title: 'Should your AI try to bring back the rest of your old Tamsel data?',
    notes: consentNotes(record, reportPath(services.paths), bringBack?.sentence),
    options: [
      { label: 'Yes, let my AI try carefully', value: 'yes' },
      ...(bringBack ? [bringBack.option] : []),
      { label: 'No, leave it', value: 'no' },
    ],
  });
  changeTakeover(services.paths, { consentTaskId: taskId });
  if (restorable) markRestoreOffered(services.paths.data, restorable);
  services.log.info('old data: the person is asked', { taskId, restore: restorable !== undefined });
}

function offerBringBack(services: Services, record: TakeoverRecord, note: OldProfileNote, possible: boolean): void {
  const ask = possible ? bringBackOffer(note) : problemNotice(note);
  if (!ask) return;
  const restoreAsked = (record.restoreAsked ?? 0) + 1;
  const taskId = askPerson(services, { ...ask, clientId: `old-data:restore:${record.at}:${restoreAsked}` });
  changeTakeover(services.paths, { restoreTaskId: taskId, restoreAsked, restoreSettled: !possible });
  markRestoreOffered(services.paths.data, note);
  services.log.info('old data: offered to bring the folder back', {
    taskId,
    problem: note.restoreProblem !== undefined,
  });
}

function bringBackOffer({ reason, path, restoreProblem }: OldProfileNote): Omit<Ask, 'clientId'> {
  const { option, sentence } = bringBackTexts(reason);
  const paragraphs = presentTexts([
    restoreProblem,
    `This Tamsel can now open the data kept in ${path}.`,
    sentence,
    'No: nothing changes. That data stays where it is.',
  ]);
  return {
    title: 'Bring back all your old Tamsel data?',
    notes: paragraphs.join('\n\n'),
    options: [option, { label: 'No, keep it as it is', value: 'no' }],
  };
}

function problemNotice({ path, restoreProblem }: OldProfileNote): Omit<Ask, 'clientId'> | undefined {
  return restoreProblem
    ? { title: restoreProblem, notes: `${restoreProblem}\n\nThat data stays in ${path}.` }
    : undefined;
}

function askPerson({ tasks, pcs }: Services, { clientId, title, notes, options }: Ask): string {
  const widget = options && { type: 'choice', question: title, options };
  const holder = { assigneeKind: 'human', assigneeId: pcs.person() } as const;
  const todo = { title, notes, widget, ...holder, createdBy: systemId, origin: oldDataOrigin };
  return tasks.create(todo, { clientId, runtimeWidget: true }).id;
}

/** Whether the desktop app could swap the set-aside folder back in, and this version would then open it. */
async function canBringBack({ paths }: Services, { path }: OldProfileNote): Promise<boolean> {
  if (samePath(path, paths.data) || !samePath(dirname(resolve(path)), dirname(paths.data))) return false;
  const old = await OldDatabase.open(path, paths.temp).catch(() => undefined);
  try {
    const schema = old?.schema() ?? 0;
    return schema >= oldestSchema && schema <= currentSchema;
  } catch {
    return false;
  } finally {
    await old?.close();
  }
}
