import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import type { OldAgent, TakeoverRecord } from '../../../storage/takeover-record.ts';
import { leftEntries } from './left-entries.ts';

const reasonWords = new Map([
  ['older_schema', 'it was saved by a Tamsel that is too old for this version to update'],
  ['old_folder', 'it was still in the folder of the old product name'],
  ['unreadable', 'its database could not be read'],
  ['migration_failed', 'updating it to this version failed'],
  ['start_fresh', 'you chose "Start fresh" on the repair screen'],
  ['restored', 'you chose to bring back your older data'],
]);

const risks = [
  'Opening the old ostrel.db with a database tool writes new files into the old folder and can change it. Copy the folder first and work on the copy.',
  'Never move, rename or delete the old folder: it may be the only full copy. Tamsel would set it aside again if it were moved back.',
  'Secrets that cannot be decrypted stay unreadable. Do not try to copy key files across; enter the values again.',
  "An old agent's SYSTEM.md was written for an older Tamsel: tool names and rules may be out of date. Recreate an agent only after you looked at it, and it may start on old work.",
  'Old open tasks may be done or no longer wanted. Ask before you create them again.',
  "Old prompts/ and modes/ would replace today's standard texts for the whole team.",
  'connectors/ can hold tokens; sign-ins in accounts/ and browser-profiles/ do not work when copied – sign in again.',
  'The old folder can be large. Copy only what you need, not all of it.',
];

const listed = (names: string[]) => names.join(', ') || 'none';

export function takeoverReport(record: TakeoverRecord): string {
  const { reason, schema, source } = record;
  const why = reasonWords.get(reason) ?? 'this version could not open it';
  return [
    '# Your old Tamsel data\n',
    `Tamsel started fresh because ${why}${schema ? ` (data version ${schema})` : ''}. Nothing was deleted.`,
    `The old data is kept here: ${source}\n`,
    section('Taken over', takenOver(record)),
    section('Not taken over', [...leftInDatabase(record), ...leftInFolder(record)]),
    section('What can go wrong when someone recovers the rest', risks),
  ].join('\n');
}

function section(title: string, points: string[]): string {
  return `## ${title}\n\n${points.map((point) => `- ${point}`).join('\n') || '- Nothing.'}\n`;
}

function takenOver({ memory, skills, settings, secrets, chats, tasks, ...record }: TakeoverRecord): string[] {
  const skipped = memory.skipped > 0 ? ` (${memory.skipped} were already there)` : '';
  const existing = secrets.existing.length > 0 ? ` Already here, not changed: ${listed(secrets.existing)}.` : '';
  return presentTexts([
    `Memory notes: ${memory.copied} copied into memory/${skipped}.`,
    record.workspaceInside && `Shared skills: ${skills.copied} (${listed(skills.names)}).`,
    `Settings: ${listed(settings)}.`,
    record.theme && 'Your look (theme.css).',
    `Secrets: ${secrets.taken.length} (${listed(secrets.taken)}).${existing}`,
    chats.count > 0 &&
      `Chats as readable files: ${chats.count} in old-data/chats/ (${countOf(chats.messages, 'message')}).`,
    tasks > 0 && `Open tasks as a readable list: ${tasks} in old-data/open-tasks.md.`,
  ]);
}

function leftInDatabase(record: TakeoverRecord): string[] {
  const { database, problem, agents, chats, tasks, secrets, secretsDue = [] } = record;
  const agentLines = agents.map((agent) => `\n  - ${agentLine(agent, record.source)}`).join('');
  return presentTexts([
    database === 'unreadable' &&
      `The database could not be read${problem ? ` (${problem})` : ''}. Chats, tasks, agents' settings and secrets inside it are not here.`,
    database === 'read' && problem && `The database was only partly read (${problem}).`,
    agentLines && `Agents (not recreated – an agent acts, so that is your decision):${agentLines}`,
    chats.count + tasks > 0 && 'Chats and tasks as live chats and tasks: they are only readable files (see above).',
    chats.cut > 0 && `${countOf(chats.cut, 'chat')} did not fit into the readable files (50 MB in all).`,
    secrets.unreadable.length > 0 &&
      `Secrets this PC can no longer decrypt (their key belonged to the old folder): ${listed(secrets.unreadable)}. Enter them again.`,
    secrets.failed.length > 0 && `Secrets this version does not accept: ${listed(secrets.failed)}.`,
    secretsDue.length > 0 &&
      `Secrets that could not be stored here yet: ${listed(secretsDue)}. Tamsel tries again at every start; keep the old folder until they are here.`,
  ]);
}

function leftInFolder({ source, memory, skills, workspaceInside, left }: TakeoverRecord): string[] {
  const keyed = Object.entries(memory.keyed).map(([area, notes]) => `memory/${area}/ (${countOf(notes, 'note')})`);
  return presentTexts([
    memory.failed > 0 && `Memory notes that could not be copied: at least ${memory.failed}, in ${source}/memory.`,
    skills.failed > 0 && `Shared skills that could not be copied: ${skills.failed}, in ${source}/workspace/skills.`,
    keyed.length > 0 && `Memory of old agents, spaces and chats: ${listed(keyed)} in ${source}/memory.`,
    workspaceInside && `Your workspace files and projects: ${source}/workspace.`,
    ...left.map((entry) => `${leftEntries.get(entry)}: ${source}/${entry}.`),
  ]);
}

function agentLine({ name, role, archived, folder, system, human, skills = 0 }: OldAgent, source: string): string {
  const holds = presentTexts([system && 'SYSTEM.md', human && 'HUMAN.md', skills > 0 && countOf(skills, 'skill')]);
  return presentTexts([
    name,
    role && ` (${role})`,
    archived && ', archived',
    folder && ` – ${source}/agents/${folder}`,
    holds.length > 0 && ` (${listed(holds)})`,
  ]).join('');
}
