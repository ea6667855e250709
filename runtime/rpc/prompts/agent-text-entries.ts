import { join } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import { agentRole } from '../../../common/org/agent-role.ts';
import { splitHowIWork } from '../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { TextEntry } from '../../../common/records/text-entry.ts';
import { permissionLabels } from '../../../common/security/security-settings.ts';
import type { SecurityTopic } from '../../../common/security/security-topics.ts';
import { securityTextPath, trustAgreements } from '../../../common/security/security-topics.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import { standardFlags } from '../../org/agents/standard-text.ts';
import { languageVariant, promptFileName } from '../../prompts/texts/prompt-names.ts';
import { renderSectionsOnly } from '../../prompts/texts/render-template.ts';
import { decideToolSwitches } from '../../prompts/texts/tool-switches.ts';
import type { Services } from '../../services.ts';
import { agentFiles, isAgentFolderName } from '../../storage/agent-folder.ts';
import { shippedFacts } from './text-entry.ts';
export function requireExistingAgent({ agents }: Services, agentId: string): Agent {
  const agent = agents.get(agentId);
  if (!agent) throw new OstrelError('not_found', 'This agent no longer exists.', { details: { agentId } });
  return agent;
}

/** The texts that shape one agent's prompt, in the order of its page. */
export function agentTextEntries(services: Services, agent: Agent): TextEntry[] {
  const trusts = securitySettings(services.settings.get()).mode === 'trust';
  return [
    howIWorkEntry(services, agent),
    systemMdEntry(services, agent),
    ...(trusts ? trustAgreements.map((topic) => trustTextEntry(services, agent, topic)) : []),
    languageEntry(services, agent),
    humanMdEntry(services, agent),
  ];
}

/** The "# How I work" of a standard as it holds for this agent, with its placeholders still in it. */
function howPartFor({ agents, settings, tools }: Services, agent: Agent, template: string): string {
  const flags = standardFlags(agentRole(agent, agents.list()), securitySettings(settings.get()).mode);
  return splitHowIWork(renderSectionsOnly(decideToolSwitches(template, tools.specsFor(agent)), flags)).how;
}

export function howIWorkEntry(services: Services, agent: Agent): TextEntry {
  const { promptTexts, agents } = services;
  const company = promptTexts.resolve('standard');
  const standard = howPartFor(services, agent, company.text);
  const own = splitHowIWork(agents.instructions(agent.id).forOwnerAlone()).how;
  const companyFile = company.level === 'company' ? promptTexts.companyFile('standard') : undefined;
  return {
    id: 'how',
    title: 'How I work',
    level: own ? 'agent' : company.level,
    text: own || standard,
    standard,
    file: own ? fileOf(services, agent, agentFiles.system) : companyFile,
    levels: ['company', 'agent'],
    ...shippedFacts(services, 'prompts/standard.md'),
  };
}

export function systemMdEntry(services: Services, agent: Agent): TextEntry {
  const { rest } = splitHowIWork(services.agents.instructions(agent.id).forOwnerAlone());
  const file = fileOf(services, agent, agentFiles.system);
  return ownFileEntry({ id: 'system', title: 'My role and what I have here (SYSTEM.md)', text: rest, file });
}

export function trustTextEntry(services: Services, agent: Agent, topic: SecurityTopic): TextEntry {
  const { securityTexts } = services;
  const standard = securityTexts.text('trust', topic);
  const own = securityTexts.agentText('trust', topic, agent.id);
  return {
    id: `security/trust/${topic}`,
    title: permissionLabels[topic],
    level: own ? 'agent' : securityTexts.fileText('trust', topic) === null ? 'standard' : 'company',
    text: own ?? standard,
    standard,
    file: own ? securityTexts.agentFile(topic, agent.id) : undefined,
    levels: ['agent'],
    ...shippedFacts(services, securityTextPath('trust', topic)),
  };
}

export function languageEntry(services: Services, agent: Agent): TextEntry {
  const { promptTexts, settings } = services;
  const variant = languageVariant(settings.get());
  const { text, level } = promptTexts.resolve('language', { agentId: agent.id, variant });
  const files = { agent: promptTexts.agentFile('language', agent.id), company: promptTexts.companyFile('language') };
  return {
    id: 'language',
    title: 'Language',
    level,
    text,
    standard: promptTexts.text('language', { variant }),
    file: level === 'standard' ? undefined : files[level],
    levels: ['company', 'agent'],
    ...shippedFacts(services, `prompts/${promptFileName('language', variant)}`),
  };
}

export function humanMdEntry(services: Services, agent: Agent): TextEntry {
  const file = fileOf(services, agent, agentFiles.human);
  return ownFileEntry({ id: 'human', title: 'From you (HUMAN.md)', text: services.agentCore.human(agent.id), file });
}

export function fileOf({ agentCore }: Services, { id }: Agent, name: string): string | undefined {
  return isAgentFolderName(id) ? join(agentCore.folder(id), name) : undefined;
}

function ownFileEntry(entry: Pick<TextEntry, 'id' | 'title' | 'text' | 'file'>): TextEntry {
  return { ...entry, level: 'agent', standard: '', levels: ['agent'] };
}
