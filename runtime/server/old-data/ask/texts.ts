import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import type { TakeoverRecord } from '../../../storage/takeover-record.ts';

export const oldDataOrigin = { source: 'tamsel', label: 'Old Tamsel data' };

export function bringBackTexts(reason: string) {
  const words = reason === 'restored' ? 'Switch back to the data I set aside' : 'Bring back all my old data';
  return {
    option: { label: `${words} (Tamsel restarts; what you did since then is kept aside)`, value: 'restore' },
    sentence: `${words}: Tamsel restarts with that data as it was, with its chats, tasks and agents. What you did since then is kept aside in its own folder, and you can switch back the same way. Phones and PCs you linked since then must be linked again.`,
  };
}

export function consentNotes(record: TakeoverRecord, report: string, bringBackSentence?: string): string {
  const { reason, source } = record;
  return presentTexts([
    reason === 'restored'
      ? `You brought back your older Tamsel data. What you did before that is kept in ${source}. Nothing was deleted.`
      : `Tamsel started fresh because this version could not open your old data. Nothing was deleted: it is kept in ${source}.`,
    `Already taken over: ${takenList(record) || 'nothing'}.`,
    `Not taken over: ${notTakenList(record) || 'only what the report lists'}. The full list and what could go wrong: ${report}`,
    'Yes: your main agent reads that list, tells you what it can bring back and what could go wrong, and asks you before each step. It never changes or deletes the old folder.',
    bringBackSentence,
    'No: nothing more happens. Your old data stays where it is.',
  ]).join('\n\n');
}

export function recoverNotes(source: string, report: string): string {
  return [
    `Tamsel started fresh after this version could not open the old data, and took over what it safely could. The person said yes: they want me to try to bring back the rest, carefully. The old data lies in ${source}; what was taken over and what was not stands in ${report}, the old chats and open tasks as readable files beside it.`,
    'How I go:',
    '1. I read the report and the files beside it, then write the person one short message: what I could bring back, what I would leave, and what each step risks. I bring back only what they choose, one step at a time.',
    `2. I never write, move, rename or delete anything in ${source}. To read its database I first copy ostrel.db (with its -wal and -shm) into the workspace and read the copy.`,
    '3. A secret that could not be decrypted stays unreadable: I ask the person to enter it again. I never copy key files.',
    "4. An old agent: I show the person its SYSTEM.md first and recreate it only on their word, its text brought up to today's tools.",
    '5. Old open tasks: I ask which still matter before I add them again.',
    '6. Nothing of it leaves this PC.',
  ].join('\n\n');
}

function takenList({ memory, skills, secrets, settings, chats, tasks }: TakeoverRecord): string {
  return presentTexts([
    memory.copied > 0 && countOf(memory.copied, 'memory note'),
    skills.copied > 0 && countOf(skills.copied, 'skill'),
    secrets.taken.length > 0 && countOf(secrets.taken.length, 'secret'),
    settings.length > 0 && 'your profile settings',
    chats.count > 0 && `your ${countOf(chats.count, 'chat')} as readable files`,
    tasks > 0 && `your ${countOf(tasks, 'open task')} as a readable list`,
  ]).join(', ');
}

function notTakenList({ database, agents, secrets, secretsDue = [], workspaceInside, left }: TakeoverRecord): string {
  return presentTexts([
    database === 'unreadable' && 'the old database (it could not be read)',
    agents.length > 0 && countOf(agents.length, 'agent'),
    secrets.unreadable.length > 0 && `${countOf(secrets.unreadable.length, 'secret')} this PC can no longer decrypt`,
    secretsDue.length > 0 && `${countOf(secretsDue.length, 'secret')} that could not be stored here yet`,
    workspaceInside && 'your workspace files',
    ...left,
  ]).join(', ');
}
