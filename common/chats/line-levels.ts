import type { Message } from '../records/message.ts';

interface LineLevel {
  /** When an agent that is at work reads the line: its step ends for it, it comes before the next one, or after the work. */
  reaches: 'at once' | 'next step' | 'idle';
  /** What agents read of it, beside the author's name or before the words. */
  atName: '' | `(${string})`;
  atWords: '' | `(${string})`;
  /** How agents write it: in the tag of a `<chat>` block, of which `standard.md` tells them, and to `chat.send`. */
  written: string;
  label: string;
  /** How people choose it and see it; "none" for what a line is by itself. */
  chosen: 'none' | LevelToChoose;
}

interface LevelToChoose {
  icon: string;
  /** The icon at the line itself, and its colour. */
  mark: string;
  markTone: 'error' | 'default';
  /** Of the composer. */
  tone: 'warn' | 'default';
  /** Goes on after "Send" or "Schedule". */
  how: string;
  effect: string;
  /** What it means besides for the agents of a chat. */
  effectOnAgents: string;
  /** Of the slash command, which has the level's own name. */
  hint: string;
}

/** How loud a line is. A new level is one row here: what people, agents and the store have of it is made from that. */
export const lineLevels = {
  normal: { reaches: 'next step', atName: '', atWords: '', written: 'normal', label: 'Normal', chosen: 'none' },
  important: {
    reaches: 'at once',
    atName: '',
    atWords: '(important)',
    written: 'push',
    label: 'Important',
    chosen: {
      icon: 'megaphone',
      mark: 'warning-circle',
      markTone: 'error',
      tone: 'warn',
      how: 'as important',
      effect: '',
      effectOnAgents: 'Reaches agents at work right away',
      hint: 'Mark as important',
    },
  },
  silent: {
    reaches: 'idle',
    atName: '(quiet)',
    atWords: '',
    written: 'quiet',
    label: 'Silent',
    chosen: {
      icon: 'bell-slash',
      mark: 'bell-slash',
      markTone: 'default',
      tone: 'default',
      how: 'silently',
      effect: 'No notification',
      effectOnAgents: 'wakes only @mentions',
      hint: 'Send without notifying',
    },
  },
} as const satisfies Readonly<Record<string, LineLevel>>;

export type MessageLevel = keyof typeof lineLevels;
/** One that people choose, and see at a line. */
export type ChosenLevel = Exclude<MessageLevel, 'normal'>;
/** "silent" has a column of its own; every other level is a line's priority. */
export type MessagePriority = Exclude<MessageLevel, 'silent'>;
export type WrittenLevel = (typeof lineLevels)[MessageLevel]['written'];

export const messageLevels = Object.keys(lineLevels) as MessageLevel[];
export const priorities = messageLevels.filter((level) => level !== 'silent');
export const chosenLevels = messageLevels.filter((level) => level !== 'normal');
export const writtenLevels = messageLevels.map((level) => lineLevels[level].written);

/** A level that only a newer version knows counts as normal. */
export function messageLevel({
  silent,
  priority = 'normal',
}: Partial<Pick<Message, 'silent' | 'priority'>>): MessageLevel {
  if (silent) return 'silent';
  return Object.hasOwn(lineLevels, priority) ? priority : 'normal';
}

/** Whether it ends the step of an agent at work. */
export function interrupts(line: Parameters<typeof messageLevel>[0]): boolean {
  return lineLevels[messageLevel(line)].reaches === 'at once';
}

/** What is stored of a level. */
export function storedLevel(level: MessageLevel): Pick<Message, 'silent' | 'priority'> {
  return level === 'silent' ? { priority: 'normal', silent: true } : { priority: level, silent: false };
}

export function levelWritten(word: WrittenLevel): MessageLevel {
  return messageLevels.find((level) => lineLevels[level].written === word) ?? 'normal';
}
