import type { SecurityTextName } from '../../../../common/security/security-topics.ts';
import { securityTextNames, securityTextPath, teamVariantTopics } from '../../../../common/security/security-topics.ts';
import type { PromptName, PromptVariant } from '../../texts/prompt-names.ts';
import { agentPromptNames, promptFileName, promptNames } from '../../texts/prompt-names.ts';

/** A standard text of which the company, and maybe an agent, can have a copy. */
export interface ReviewedText {
  /** Of the standard, in the resources folder. */
  path: string;
  label: string;
  /** Of a copy, below the data folder or an agent's folder. Variants share the copy of their text. */
  copy: string;
  agentsKeepCopies: boolean;
  security?: SecurityTextName;
}

export const teamStandardPath = 'prompts/standard.md';

export const reviewedTexts: readonly ReviewedText[] = [
  ...promptNames.flatMap((name) =>
    name === 'language' ? [promptText(name), promptText(name, 'english')] : promptText(name),
  ),
  ...securityTextNames.flatMap((name) =>
    teamVariantTopics.includes(name.topic) ? [securityText(name), securityText(name, 'team')] : securityText(name),
  ),
];

function promptText(name: PromptName, variant?: PromptVariant): ReviewedText {
  return {
    path: `prompts/${promptFileName(name, variant)}`,
    label: variant ? `${name}.${variant}` : name,
    copy: `prompts/${promptFileName(name)}`,
    agentsKeepCopies: agentPromptNames.includes(name),
  };
}

function securityText(security: SecurityTextName, variant?: 'team'): ReviewedText {
  const { mode, topic } = security;
  return {
    path: securityTextPath(mode, topic, variant),
    label: `security-${mode}-${topic}${variant ? `.${variant}` : ''}`,
    copy: securityTextPath(mode, topic),
    agentsKeepCopies: mode === 'trust',
    security,
  };
}
