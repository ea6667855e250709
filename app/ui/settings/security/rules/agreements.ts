import type { SecurityMode } from '../../../../../common/security/security-settings.ts';
import type { SecurityTopic } from '../../../../../common/security/security-topics.ts';

const guardedTopics: Record<SecurityMode, SecurityTopic[]> = {
  trust: ['money'],
  secure: ['money', 'accounts', 'setup', 'captcha'],
};

/** The Secure texts that stand apart from the switches. */
export const secureAgreements: SecurityTopic[] = ['general', 'captcha'];

export function needsConfirmation(mode: SecurityMode, topic: SecurityTopic): boolean {
  return guardedTopics[mode].includes(topic);
}

export function confirmText(mode: SecurityMode, topic: SecurityTopic | 'mode'): string {
  const secure = mode === 'secure';
  const questions: Partial<Record<typeof topic, string>> = {
    mode: secure
      ? 'Trust AI opens everything to the team. Change the mode?'
      : 'Secure closes what you set to Ask until you answer. Change the mode?',
    money: secure
      ? 'This text goes with money staying closed. Change it?'
      : 'This text decides how the team spends money. Change it?',
    accounts: 'This text guards sign-ins, accounts and passwords. Change it?',
    setup: "This text guards Tamsel's own setup. Change it?",
    captcha: 'This text decides what the team does at a bot check. Change it?',
  };
  return questions[topic] ?? 'This is one of the key agreements. Change it?';
}

/** A note under a Secure switch, which has no title of its own. */
export function isPlainNote(mode: SecurityMode, topic: SecurityTopic): boolean {
  return mode === 'secure' && !secureAgreements.includes(topic) && !needsConfirmation(mode, topic);
}

/** Nothing when the text is unchanged; null brings the standard text back. */
export function topicTextToSave(stored: string, edited: string, plain: boolean): string | null | undefined {
  const text = edited.replace(/\r\n?/g, '\n').trim();
  if (text === stored.trim()) return undefined;
  return plain && !text ? null : text;
}
