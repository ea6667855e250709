import { permissionCategories, type SecurityMode, securityModes } from './security-settings.ts';

/** They have no switch. */
export const topicsApart = ['general', 'captcha'] as const;
export const securityTopics = [...topicsApart, ...permissionCategories] as const;

export type SecurityTopic = (typeof securityTopics)[number];

/** The topics that the Trust AI prompt lists, in its order. An agent may keep its own copy of these. */
export const trustAgreements = [
  'general',
  'write',
  'message',
  'publish',
  'accounts',
  'money',
  'captcha',
  'computer',
  'phone',
  'setup',
] as const satisfies SecurityTopic[];

/** Those of them whose switch counts in Trust AI mode too. */
export const trustSwitches = ['money', 'publish', 'message'] as const satisfies (typeof trustAgreements)[number][];

/** The topics with a standard text of their own for a PC that only the team uses. */
export const teamVariantTopics: readonly SecurityTopic[] = ['computer', 'write'];

export const maxSecurityTextChars = 4000;

export interface SecurityTopicEntry {
  topic: SecurityTopic;
  text: string;
  /** There is no file of its own, so the text above it applies. */
  isDefault: boolean;
}

export interface SecurityTextName {
  mode: SecurityMode;
  topic: SecurityTopic;
}

export const securityTextNames: readonly SecurityTextName[] = securityModes.flatMap((mode) =>
  securityTopics.map((topic) => ({ mode, topic })),
);

/** The same path names the company's text in the data folder and the standard one among the resources. */
export function securityTextPath(mode: SecurityMode, topic: SecurityTopic, variant?: 'team'): string {
  return `security/${mode}/${topic}${variant ? `.${variant}` : ''}.md`;
}

export function parseSecurityTextPath(path: string): SecurityTextName | undefined {
  return securityTextNames.find(({ mode, topic }) => securityTextPath(mode, topic) === path);
}
