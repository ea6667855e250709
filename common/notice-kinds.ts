import { chatLevel, type LevelChoice } from './chats/chat-level.ts';
import { listText } from './text/present-texts.ts';

interface NoticeRule {
  /**
   * Whether it goes beyond the open app: always, for somebody waits for the person; where their settings have it, which begin
   * with it on or off; or never.
   */
  push: 'always' | 'on' | 'off' | 'never';
  /** The quietest setting of a chat that still lets it through. */
  passes: 'off' | 'mentions' | 'usual';
  /** In the open app, also while the person has turned the kind off. The lines of a chat are in its list anyway. */
  toast: 'always' | 'from loud chats' | 'never';
  /** A toast that leads to a chat or a task stays until it is closed. None does of what is not always pushed. */
  stays: boolean;
  /** It tells of a chat's line: whoever reads that at once needs no other device to ring. */
  isLine: boolean;
  /** The end of its task takes it off phones, as reading does for all that is about a chat alone. */
  goesWithTask: boolean;
}

/** What a notice may be. A new kind is a row here and, where people turn it on and off, its texts below. */
export const noticeKinds = {
  info: { push: 'never', passes: 'usual', toast: 'never', stays: false, isLine: false, goesWithTask: false },
  todo: { push: 'always', passes: 'off', toast: 'always', stays: true, isLine: false, goesWithTask: true },
  blocker: { push: 'always', passes: 'mentions', toast: 'always', stays: true, isLine: false, goesWithTask: false },
  important: { push: 'always', passes: 'mentions', toast: 'always', stays: false, isLine: true, goesWithTask: false },
  reply: { push: 'on', passes: 'usual', toast: 'from loud chats', stays: false, isLine: true, goesWithTask: false },
  /** Of finished work and other ends (`handOverEnds`), and of whatever else happened for which nobody waits. */
  done: { push: 'off', passes: 'usual', toast: 'always', stays: false, isLine: false, goesWithTask: false },
} as const satisfies Record<string, NoticeRule & ({ push: 'always' } | { stays: false })>;

export type NoticeKind = keyof typeof noticeKinds;

type KindsWith<Push extends NoticeRule['push']> = {
  [Kind in NoticeKind]: (typeof noticeKinds)[Kind]['push'] extends Push ? Kind : never;
}[NoticeKind];
export type UrgentKind = KindsWith<'always'>;
/** These are in the person's hands. */
export type OptionalKind = KindsWith<'on' | 'off'>;

/**
 * What the list in the settings may name, and never more. PCs with an older version refuse a list that holds any other word, and the lists
 * that are stored say nothing of a newer kind. Each of those is a setting of its own, which begins everywhere as its row has it.
 */
export const listedKinds = ['todo', 'blocker', 'important', 'reply', 'done'] as const satisfies NoticeKind[];
type ListedKind = (typeof listedKinds)[number];
export type NewerKind = Exclude<OptionalKind, ListedKind>;

/** What the person has chosen of them. */
export type NoticeChoices = { enabled: boolean; pushFor: ListedKind[] } & Record<NewerKind, boolean>;

/** What the settings say of them: on their page, and as the meaning of the word in `settings.json`. */
export const optionalNotices: Readonly<Record<OptionalKind, { label: string; hint: string; meaning: string }>> = {
  reply: {
    label: 'Replies',
    hint: 'Also notifies you outside the app when an agent has answered',
    meaning: "an agent's answer in a chat",
  },
  done: {
    label: 'Finished work',
    hint: 'Also notifies you outside the app when an agent has finished a task',
    meaning: 'finished work',
  },
};
export const optionalKinds = Object.keys(optionalNotices) as OptionalKind[];
/** "replies and finished work": what the quiet hours hold back. */
export const optionalWords = listText(optionalKinds.map((kind) => optionalNotices[kind].label.toLowerCase()));
export const newerKinds = optionalKinds.filter((kind): kind is NewerKind => !isListed(kind));

export function isChosen(choices: NoticeChoices, kind: NoticeKind): boolean {
  if (isListed(kind)) return choices.enabled && choices.pushFor.includes(kind);
  return choices.enabled && newerKinds.some((newer) => newer === kind && choices[newer]);
}

function isListed(kind: NoticeKind): kind is ListedKind {
  return listedKinds.some((listed) => listed === kind);
}

/** Somebody waits for the person: these are pushed whatever the settings and the hour. */
export function isUrgentNotice(kind: NoticeKind): boolean {
  return noticeKinds[kind].push === 'always';
}

export function notificationAllowed(chat: LevelChoice, kind: NoticeKind): boolean {
  const level = chatLevel(chat);
  const { passes } = noticeKinds[kind];
  return passes === 'off' || (level !== 'off' && (level !== 'mentions' || passes === 'mentions'));
}

export function toastAllowed(chat: LevelChoice, kind: NoticeKind): boolean {
  const { toast } = noticeKinds[kind];
  const isLoud = chatLevel(chat) === 'all';
  return notificationAllowed(chat, kind) && (toast === 'always' || (toast === 'from loud chats' && isLoud));
}

/** Whether a notice goes beyond the open app. A chat set to "all" adds to what the person has chosen. */
export function pushAllowed(
  chat: LevelChoice,
  kind: NoticeKind,
  choices: NoticeChoices & { isQuiet: boolean },
): boolean {
  const { push } = noticeKinds[kind];
  if (push === 'never' || !notificationAllowed(chat, kind)) return false;
  const { enabled, isQuiet } = choices;
  return push === 'always' || (!isQuiet && enabled && (chatLevel(chat) === 'all' || isChosen(choices, kind)));
}
