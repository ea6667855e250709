import type { LostRows } from '../database-program.ts';

/** What could not be saved of damaged data, until the person was told. */
export const lostRows = ['restore', 'lost-rows'] as const;

/** The tables whose rows a person knows. */
const names: Record<string, string> = {
  accounts: 'model accounts',
  agents: 'agents',
  conversations: 'chats',
  devices: 'devices',
  files: 'stored files',
  messages: 'chat lines',
  people: 'people',
  run_items: 'steps of past work',
  schedules: 'reminders',
  secrets: 'secrets',
  tasks: 'tasks',
};

/** Such as "chat lines (12), tasks". */
export function lostWords(lost: LostRows): string {
  const words = Object.entries(lost).flatMap(([table, rows]) => {
    const name = names[table];
    return name ? [rows === null ? name : `${name} (${rows})`] : [];
  });
  return words.join(', ') || 'some of the app’s own records';
}
