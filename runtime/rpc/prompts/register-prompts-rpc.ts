import { existsSync } from 'node:fs';
import { throwBadRequest } from '../../../common/errors.ts';
import { trimmed } from '../../../common/json.ts';
import { agentFolderMethods } from '../../../common/methods/agent-folder.ts';
import { textMethods } from '../../../common/methods/texts.ts';
import {
  beginsWithHowIWork,
  beginsWithRole,
  howIWorkHeading,
  splitHowIWork,
} from '../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { humanTextMax } from '../../../common/records/agent-folder-info.ts';
import type { TextEntry, TextFeedState } from '../../../common/records/text-entry.ts';
import { trustAgreements } from '../../../common/security/security-topics.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { engineIds } from '../../engines/contract/engine.ts';
import { buildSystemSections } from '../../prompts/sections/build-system-sections.ts';
import type { StableRequest } from '../../prompts/sections/prompt.ts';
import { promptValues } from '../../prompts/sections/prompt-values.ts';
import { languageVariant, type PromptName, promptFileName } from '../../prompts/texts/prompt-names.ts';
import { type AgentNeed, switchUnlessSelf } from '../../security/agent-need.ts';
import type { Services } from '../../services.ts';
import { agentFiles } from '../../storage/agent-folder.ts';
import { ownerReads } from '../../visibility/readers.ts';
import { signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';
import {
  agentTextEntries,
  fileOf,
  howIWorkEntry,
  humanMdEntry,
  languageEntry,
  requireExistingAgent,
  systemMdEntry,
  trustTextEntry,
} from './agent-text-entries.ts';
import { besideOthers, readPlainText, shippedFacts, withBoth } from './text-entry.ts';

const agentPromptView: Handler<'agents.prompt'> = ({ agentId }, { services }) => {
  const agent = requireExistingAgent(services, agentId);
  const route = previewRoute(services, agent);
  const request = { agent, mode: services.modes.get(agent.mode), route, reader: ownerReads };
  const lastPrompt = fileOf(services, agent, agentFiles.lastPrompt);
  return {
    parts: buildSystemSections(services, request).map(({ name, text }) => ({
      name,
      title: firstLine(text).replace(/^[#\s]+/, '') || name,
      text,
    })),
    blocks: agentTextEntries(services, agent),
    values: promptValues(services, agent, ownerReads),
    lastPrompt: lastPrompt && existsSync(lastPrompt) ? lastPrompt : undefined,
  };
};

const getAgentFolder: Handler<'agents.core'> = ({ agentId }, { services, scope }) =>
  services.agentCore.info(agentId, scope.kind === 'owner');

const setHome: Handler<'agents.setHome'> = ({ agentId, home }, { services }) => {
  return { home: services.agentCore.setHome(agentId, home) };
};

const setHuman: Handler<'agents.setHuman'> = ({ agentId, text, over }, { services }) => {
  const both = withBoth(text, over, services.agentCore.human(agentId), humanTextMax);
  return { human: services.agentCore.setHuman(agentId, both) };
};

const companyTextTable: CompanyTextRow[] = [
  { id: 'how', name: 'standard', title: "How I work – the team's standard" },
  { id: 'company-how', name: 'company-how', title: 'How we work here – your own lines' },
  { id: 'language', name: 'language', title: 'Language' },
];

/** Read from the files, not as the watcher last saw them. */
const companyTexts: Handler<'texts.company'> = (_, { services }) => {
  services.promptTexts.invalidate();
  return companyTextTable.map((row) => companyTextEntry(services, row));
};

const setCompanyText: Handler<'texts.setCompany'> = ({ id, text, over }, { services }) => {
  const row =
    companyTextTable.find((each) => each.id === id) ??
    throwBadRequest(
      'The company has its own copy of "how", "company-how" or "language"; the security texts are in Settings › Security.',
    );
  // The file may have been edited by hand just now.
  services.promptTexts.invalidate();
  const { text: stored, standard } = companyTextEntry(services, row);
  const plain = readPlainText(besideOthers(text, over, stored));
  services.promptTexts.saveCopy(row.name, plain === standard ? undefined : plain);
  return companyTextEntry(services, row);
};

const getTextFeed: Handler<'texts.feed'> = (_, { services }) => textFeedState(services);

const checkTextFeed: Handler<'texts.check'> = async (_, { services }) => {
  await services.texts.refresh('manual', { force: true });
  return textFeedState(services);
};

const trustPrefix = 'security/trust/';

const setAgentText: Handler<'agents.setText'> = ({ agentId, id, text: sent, over }, context) => {
  const { services } = context;
  const by = signerOfCall(context);
  const agent = requireExistingAgent(services, agentId);
  const stored = over === undefined ? undefined : agentTextEntries(services, agent).find((entry) => entry.id === id);
  const text = readPlainText(besideOthers(sent, over, stored?.text ?? ''));
  if (id.startsWith(trustPrefix)) return setTrustText(services, agent, id.slice(trustPrefix.length), text);
  switch (id) {
    case 'how':
      saveInstructions(services, agent, { how: ownHowPart(services, agent, text) }, by);
      return howIWorkEntry(services, agent);
    case 'system':
      saveInstructions(services, agent, { rest: text ?? '' }, by);
      return systemMdEntry(services, agent);
    case 'language':
      services.promptTexts.saveCopy(
        'language',
        text === languageEntry(services, agent).standard ? undefined : text,
        agentId,
      );
      return languageEntry(services, agent);
    case 'human':
      services.agentCore.setHuman(agentId, text ?? '');
      return humanMdEntry(services, agent);
    default:
      return throwBadRequest("An agent's own texts are how, system, language, security/trust/<topic> and human.");
  }
};

/** What lies in the folder enters the agent's prompt. */
const setsHome: AgentNeed = ({ agentId, home }, callerId) => {
  if (callerId === undefined || agentId !== callerId) return 'setup';
  return trimmed(home) ? { capability: 'read', path: trimmed(home) } : 'open';
};

export const registerAgentCoreRpc = registrar(agentFolderMethods, {
  'agents.core': { agent: 'open', run: getAgentFolder },
  'agents.setHome': { agent: setsHome, secure: true, run: setHome },
  'agents.setHuman': { agent: 'setup', run: setHuman },
});

export const registerTextsRpc = registrar(textMethods, {
  'texts.feed': { agent: 'open', run: getTextFeed },
  'texts.check': { agent: 'setup', run: checkTextFeed },
  'texts.company': { agent: 'open', run: companyTexts },
  'texts.setCompany': { agent: 'setup', secure: true, run: setCompanyText },
  'agents.prompt': { agent: 'open', run: agentPromptView },
  'agents.setText': { agent: switchUnlessSelf('setup', 'agentId'), secure: true, run: setAgentText },
});

/** Empty for a text that only repeats the standard, so that the agent goes on following it. */
function ownHowPart(services: Services, agent: Agent, text: string | undefined): string {
  if (!text) return '';
  const how = beginsWithHowIWork(text) ? text : `${howIWorkHeading}\n${text}`;
  const isStandard = how === howIWorkEntry(services, agent).standard || how === services.promptTexts.text('standard');
  return isStandard ? '' : how;
}

function saveInstructions(
  { agents }: Services,
  agent: Agent,
  change: { how?: string; rest?: string },
  by: string,
): void {
  const { how, rest } = { ...splitHowIWork(agents.instructions(agent.id).forOwnerAlone()), ...change };
  // Without the heading the rest would count as more of "How I work", and go with it at its next edit.
  const role = how && rest && !beginsWithRole(rest) ? `## My role\n\n${rest}` : rest;
  agents.update(agent.id, { instructions: presentTexts([how, role]).join('\n\n') }, by);
}

function setTrustText(services: Services, agent: Agent, name: string, text: string | undefined): TextEntry {
  const topic =
    trustAgreements.find((each) => each === name) ?? throwBadRequest(`No Trust AI agreement is named ${name}.`);
  services.securityTexts.saveAgent(topic, agent.id, text ?? null);
  return trustTextEntry(services, agent, topic);
}

interface CompanyTextRow {
  id: string;
  name: PromptName;
  title: string;
}

function companyTextEntry(services: Services, { id, name, title }: CompanyTextRow): TextEntry {
  const { promptTexts, settings } = services;
  const variant = name === 'language' ? languageVariant(settings.get()) : undefined;
  const { text, level } = promptTexts.resolve(name, { variant });
  return {
    id,
    title,
    level,
    text,
    standard: promptTexts.standardText(name, variant),
    file: level === 'company' ? promptTexts.companyFile(name) : undefined,
    levels: ['company'],
    ...shippedFacts(services, `prompts/${promptFileName(name, variant)}`),
  };
}

function textFeedState({ texts }: Services): TextFeedState {
  return { app: texts.appVersion, ...texts.status() };
}

/** The prompt differs by engine and model; the preview takes those that the agent is most likely to run on. */
function previewRoute({ runs, engines }: Services, agent: Agent): StableRequest['route'] {
  const last = runs.listTopLevel(agent.id, 10).find(({ engine }) => engine);
  const pin = trimmed(agent.modelPolicy.pin);
  return {
    engine: engineIds.find((id) => id === last?.engine) ?? (engines.has('claude') ? 'claude' : 'compatible'),
    modelId: pin && pin !== 'auto' ? pin : (last?.model ?? ''),
  };
}
