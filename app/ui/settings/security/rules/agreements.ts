import type { SecurityMode } from '../../../../../common/security/security-settings.ts';
import { type SecurityTopic, topicsApart } from '../../../../../common/security/security-topics.ts';

/** What is asked before a topic's text changes. Where there is no question, it changes at once. */
const questions: Record<SecurityTopic, Partial<Record<SecurityMode, string>>> = {
  general: {},
  captcha: { secure: 'This text decides what the team does at a bot check. Change it?' },
  read: {},
  write: {},
  commands: {},
  web: {},
  computer: {},
  phone: {},
  message: {},
  publish: {},
  accounts: { secure: 'This text guards sign-ins, accounts and passwords. Change it?' },
  setup: { secure: "This text guards Tamsel's own setup. Change it?" },
  team: {},
  money: {
    trust: 'This text decides how the team spends money. Change it?',
    secure: 'This text goes with money staying closed. Change it?',
  },
};

export const modeQuestions: Record<SecurityMode, string> = {
  trust: 'Secure closes what you set to Ask until you answer. Change the mode?',
  secure: 'Trust AI opens everything to the team. Change the mode?',
};

export function questionBefore(mode: SecurityMode, topic: SecurityTopic): string | undefined {
  return questions[topic][mode];
}

/** A note under a Secure switch, which has no title of its own. */
export function isPlainNote(mode: SecurityMode, topic: SecurityTopic): boolean {
  return mode === 'secure' && !topicsApart.some((apart) => apart === topic) && !questionBefore(mode, topic);
}

/** Nothing when the text is unchanged; null brings the standard text back. */
export function topicTextToSave(stored: string, edited: string, plain: boolean): string | null | undefined {
  const text = edited.replace(/\r\n?/g, '\n').trim();
  if (text === stored.trim()) return undefined;
  return plain && !text ? null : text;
}
