import { aiSettings } from '../../../common/settings/section-readers.ts';
import type { Settings } from '../../../common/settings/settings.ts';

export const promptNames = [
  'identity',
  'language',
  'onboarding',
  'skills',
  'standard',
  'company-how',
  'subconscious',
  'router',
] as const;

export type PromptName = (typeof promptNames)[number];

/** Only a shipped standard has variants. */
export type PromptVariant = 'english';

/** The company may have its own copy of every text, an agent only of these. */
export const agentPromptNames: readonly PromptName[] = ['identity', 'language', 'skills', 'standard'];

export const promptCopyLimits = { maxBytes: 256 * 1024 };

export function promptFileName(name: PromptName, variant?: PromptVariant): string {
  return variant ? `${name}.${variant}.md` : `${name}.md`;
}

export function languageVariant(settings: Settings): PromptVariant | undefined {
  return aiSettings(settings).language === 'english' ? 'english' : undefined;
}
