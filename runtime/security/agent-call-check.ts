import { OstrelError } from '../../common/errors.ts';
import { readFields } from '../../common/fields/fields.ts';
import { asObject, asText, type JsonObject } from '../../common/json.ts';
import { appMethods } from '../../common/methods/apps.ts';
import { modelUses } from '../../common/models/model-uses.ts';
import { routingForUse } from '../../common/models/routing-for-use.ts';
import { redacted } from '../../common/redaction/redact-text.ts';
import { isSensitiveName } from '../../common/redaction/sensitive-names.ts';
import { type CallerScope, callingAgentId, callingRunId } from '../../common/rpc.ts';
import { homeProjectText } from '../org/agents/home-project-text.ts';
import { replacedSkillNeeds } from '../prompts/skills/replaced-skill.ts';
import type { Services } from '../services.ts';
import type { Connector } from '../storage/connectors/connector.ts';
import { writtenConnectors } from '../storage/connectors/written-connectors.ts';
import { takenTaskNoteFor } from '../tasks/work/taken/taken-task-note.ts';
import { givenText } from '../tools/given-text.ts';
import { inNames } from '../tools/pipeline/in-names.ts';
import type { Need } from '../tools/tool-definition.ts';
import { colleagueView } from '../visibility/colleague-turn.ts';
import { personName } from '../visibility/member-names.ts';
import { strangersReached } from '../visibility/whom-it-reaches.ts';
import { workStopped } from '../work-stop/work-stop-switch.ts';
import type { AgentNeed } from './agent-need.ts';
import { agentSessionOf } from './agent-session.ts';
import { companiesToolRefusal, personOnlyRefusal } from './call-refusals.ts';
import { checkOthersChats } from './others-chats.ts';
import { checkPrivateWork, needOfWork, workCallOf } from './persons-work.ts';
import { checkNoRequestTodo } from './requests/request-todo.ts';
import { settingsNeeds } from './settings-needs.ts';
import { stepFingerprint } from './step-fingerprint.ts';
import { writingNeeds } from './writing-needs.ts';

type Needs = Pick<
  Services,
  | 'paths'
  | 'db'
  | 'kv'
  | 'settings'
  | 'numbers'
  | 'pcs'
  | 'security'
  | 'secrets'
  | 'accounts'
  | 'calendar'
  | 'calendarSources'
  | 'agents'
  | 'runs'
  | 'chats'
  | 'tasks'
  | 'agentCore'
  | 'apps'
  | 'scheduler'
  | 'splits'
  | 'turns'
  | 'workStop'
  | 'people'
  | 'files'
  | 'skills'
  | 'localSpeech'
>;

const writingLines = ['messages.send', 'messages.edit', 'messages.schedule'];

export interface CheckedCall {
  scope: CallerScope;
  services: Needs;
  signal: AbortSignal;
}

/** Resolves when an agent may make this call; fails with "forbidden" and the reason. */
export async function agentCallCheck(
  method: string,
  declared: AgentNeed,
  params: JsonObject,
  { scope, services, signal }: CheckedCall,
): Promise<void> {
  const agentId = callingAgentId(scope) ?? '';
  if (method === 'security.saveTrustAgreement') agentSessionOf({ scope, services });
  checkForNoColleague(services, callingRunId(scope), method);
  checkOthersChats(services, agentId, method, params);
  if (method === 'companies.tool') forbid(companiesToolRefusal);
  const work = workCallOf(services, method, params);
  for (const { id } of work.tasks) checkNoRequestTodo(services, id);
  checkPrivateWork(services, work);
  const ofWork = needOfWork(services, work, declared, agentId);
  const need = ofWork === 'open' && tellsOutsiders(services, method, params, callingRunId(scope)) ? 'message' : ofWork;
  // What an agent left running speaks in its name.
  if (need !== 'person' && method !== 'work.state' && services.workStop.holds('commands')) forbid(workStopped);
  if (need === 'open') return;
  const taken = takenTaskNoteFor(services, agentId);
  if (taken) forbid(`Refused: ot ${method} is an outside step. ${taken}`);
  if (need === 'person-secure' && services.security.current().mode === 'trust') return;
  if (need === 'person' || need === 'person-secure') forbid(personOnlyRefusal(method, personName(services)));
  const { capability, path, eachTime, summary } = typeof need === 'string' ? { capability: need } : need;
  const step = { summary: summary ?? summaryOf(method, params, path), fingerprint: stepFingerprint(method, params) };
  const runId = callingRunId(scope);
  const given = shownParams(method, inNames(services, runId, params).args);
  const request = { ...step, given, agentId, runId, capability, path, eachTime, signal };
  const apps = changedApps(services, method, params);
  const more = moreNeeds(services, method, params, apps).map((need) => ({
    ...request,
    ...need,
    fingerprint: `${request.fingerprint}:${need.capability}`,
  }));
  const isCovered = more.some((one) => one.capability === capability);
  const answer = await services.security.gateAll(isCovered ? more : [request, ...more]);
  if (!answer.ok) forbid(answer.text);
  services.apps.consent.allow(apps);
}

/** `ot` shows and changes what the person can. */
function checkForNoColleague(
  services: Pick<Services, 'db' | 'kv' | 'numbers' | 'agents' | 'runs' | 'chats' | 'tasks' | 'people'>,
  runId: string | undefined,
  method: string,
): void {
  const view = colleagueView(services, runId);
  if (view) forbid(`${view.why}. ot ${method} reaches further: my tools do this here.`);
}

/** A line where somebody from outside reads follows the settings for messages, as with the tools. */
function tellsOutsiders(
  services: Parameters<typeof strangersReached>[0],
  method: string,
  { conversationId, id }: JsonObject,
  runId: string | undefined,
): boolean {
  if (!writingLines.includes(method)) return false;
  const chatId = asText(conversationId) || services.chats.message(asText(id))?.conversationId;
  return chatId !== undefined && strangersReached(services, runId, { chats: [chatId] }).length > 0;
}

/** What the call needs besides its method's own need. */
function moreNeeds(
  services: Pick<Services, 'paths' | 'settings' | 'pcs' | 'agentCore' | 'apps' | 'skills' | 'localSpeech'>,
  method: string,
  params: JsonObject,
  apps: Connector[],
): Need[] {
  switch (method) {
    case 'settings.update':
      return settingsNeeds(services, params);
    case 'models.setUse': {
      const use = modelUses.find((known) => known === params.use);
      const { download: _, ...patch } = use
        ? routingForUse(use, asText(params.value), services.localSpeech.offers())
        : {};
      return settingsNeeds(services, patch);
    }
    case 'files.writePath':
      return writesHere(services, params) ? writingNeeds(services, String(params.path), String(params.text)) : [];
    case 'files.openPath':
      return params.reveal === true ? [] : [{ capability: 'computer' }];
    case 'skills.save':
      return replacedSkillNeeds(services, asText(params.name), asText(params.ownerAgentId) || undefined);
    case 'agents.create':
    case 'agents.setHome': {
      const home = services.agentCore.resolveHome(asText(params.home));
      return home ? [{ capability: 'read', path: home, about: homeProjectText(home) }] : [];
    }
    default:
      return services.apps.consent.needs(apps);
  }
}

/** The apps that the call would set up or change. */
function changedApps(
  services: Pick<Services, 'paths' | 'pcs' | 'apps'>,
  method: string,
  params: JsonObject,
): Connector[] {
  const { apps, paths } = services;
  switch (method) {
    case 'files.writePath':
      return writesHere(services, params) ? writtenConnectors(paths, String(params.path), String(params.text)) : [];
    case 'apps.add':
      return apps.preview({ kind: 'add', ...readFields(appMethods[method].fields, params) });
    case 'apps.setToken': {
      const target = readFields(appMethods[method].fields, params);
      return apps.preview({ ...target, kind: 'setToken', secretId: asText(target.secretId) });
    }
    default:
      return [];
  }
}

/** What a text sets up on another PC is asked about there. */
function writesHere({ pcs }: Pick<Services, 'pcs'>, { device }: JsonObject): boolean {
  return pcs.isThisPc(asText(device) || undefined);
}

/** What the person reads of a call. A value that the vault does not know yet must not be kept with the question. */
function shownParams(method: string, params: JsonObject): string {
  if (method.startsWith('secrets.')) return '';
  const hidden = (name: string, value: unknown) =>
    typeof value === 'string' && isSensitiveName(name, 'web') && !value.includes('secret://') ? redacted : value;
  return givenText(asObject(JSON.parse(JSON.stringify(params, hidden))));
}

function summaryOf(method: string, params: JsonObject, path: string | undefined): string {
  if (method === 'settings.update') return `Change settings: ${Object.keys(params).join(', ') || 'none'}`;
  return path ? `ot ${method} ${path}` : `ot ${method}`;
}

function forbid(reason: string): never {
  throw new OstrelError('forbidden', reason);
}
