import { aiSettings } from '../../../common/settings/section-readers.ts';
import type { Settings } from '../../../common/settings/settings.ts';
import { wordsWhere } from '../../../common/word-rules.ts';

/** The company may have its own copy of every text, an agent only of those that are true here. */
const copiedByAgents = {
  identity: true,
  language: true,
  onboarding: false,
  skills: true,
  standard: true,
  'company-how': false,
  subconscious: false,
  router: false,
};

export type PromptName = keyof typeof copiedByAgents;

export const promptNames = wordsWhere(copiedByAgents, () => true);
export const agentPromptNames = wordsWhere(copiedByAgents, (isCopied) => isCopied);

/** Only a shipped standard has variants. */
export type PromptVariant = 'english';

export const promptCopyLimits = { maxBytes: 256 * 1024 };

export function promptFileName(name: PromptName, variant?: PromptVariant): string {
  return variant ? `${name}.${variant}.md` : `${name}.md`;
}

export function languageVariant(settings: Settings): PromptVariant | undefined {
  return aiSettings(settings).language === 'english' ? 'english' : undefined;
}
