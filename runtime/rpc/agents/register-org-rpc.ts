import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { rejectUnknownParams } from '../../../common/fields/params.ts';
import { isHumanId, isPersonId } from '../../../common/ids.ts';
import { asObject } from '../../../common/json.ts';
import { agentPatchKeys, fixedInPersonalAgents, orgMethods, type VoiceSample } from '../../../common/methods/agents.ts';
import { sameToneVoice, voiceById, voicesForAccounts } from '../../../common/models/realtime-voices.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { isConflict } from '../../../common/text/normalize-text.ts';
import { generationRoutes } from '../../media/making/routes/generation-routes.ts';
import { runGeneration } from '../../media/making/run-generation.ts';
import type { AgentChanges } from '../../org/agents/agent-edit.ts';
import { createFaceTask } from '../../org/agents/face-task.ts';
import { worksForOwnerPersonally } from '../../org/agents/own-agents.ts';
import { lineReaches } from '../../org/reporting-lines.ts';
import { type AgentNeed, switchUnlessSelf } from '../../security/agent-need.ts';
import type { Services } from '../../services.ts';
import { stopOnPc, throwNotStopped } from '../../sync/far/live/stop-across-pcs.ts';
import { unreachableRefusal } from '../../sync/unreachable-refusal.ts';
import { agentActivityOf, workEverywhere } from '../../turns/agent-activity.ts';
import { agentActivityLog } from '../../turns/journal/agent-activity-log.ts';
import type { Stop } from '../../turns/journal/why-ended.ts';
import { stopRun } from '../../turns/stop-run.ts';
import { activityForColleague } from '../../visibility/activity-for-colleague.ts';
import { agentsFor, spacesFor } from '../../visibility/company-lists.ts';
import { agentForColleague, spaceForColleague } from '../../visibility/visible-agents.ts';
import { endBegunWork } from '../../work-stop/end-stopped-work.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import { colleagueCallerOf, readerOfCall, signerOfCall } from '../callers/who-calls.ts';
import { companysError, stopAtCompany } from '../company-views.ts';
import { type Handler, registrar } from '../registrar.ts';
import { checkAvatarImage } from './check-avatar-image.ts';

const listAgents: Handler<'agents.list'> = (params, context) => {
  const caller = chatCallerOf(context);
  return agentsFor(context.services, readerOfCall(context), { ...params }).map((agent) =>
    agentForCaller(caller, agent),
  );
};

const getAgent: Handler<'agents.get'> = ({ id }, { services }) => services.agents.require(id);

const getInstructions: Handler<'agents.instructions'> = (params, context) => {
  const { services } = context;
  const colleague = colleagueCallerOf(context);
  const agent = services.agents.require(params.id);
  const closed = colleague && worksForOwnerPersonally(services, colleague.id, agent);
  return { text: closed ? '' : services.agents.instructions(agent.id).readBy({ isOwner: !colleague }) };
};

const getOrgTree: Handler<'agents.org'> = (_, { services }) => services.agents.tree();

const listTemplates: Handler<'agents.templates'> = (_, context) => {
  colleagueCallerOf(context);
  return context.services.agents.templates();
};

const createAgent: Handler<'agents.create'> = (params, context) => {
  const { agents, db } = context.services;
  const caller = chatCallerOf(context);
  const input = { ...params, createdBy: caller.id };
  if (input.home !== undefined && context.scope.kind !== 'owner') {
    throw new OstrelError('forbidden', 'Choose the home folder in the app on this PC.');
  }
  if (input.mode !== undefined) context.services.modes.require(input.mode);
  if (!caller.colleague) return agents.create(input);

  // Only an agent can be named as manager of a hire; a person takes over in a second step, or the hire is undone.
  const managerId = input.managerId && caller.real(input.managerId);
  const agent = db.tx(() => {
    const hired = agents.create({ ...input, managerId: isHumanId(managerId) ? undefined : managerId });
    return isPersonId(managerId) ? agents.update(hired.id, { managerId }) : hired;
  });
  return agentForCaller(caller, agent);
};

const restoreAgent: Handler<'agents.restore'> = (params, context) => {
  const caller = chatCallerOf(context);
  return agentForCaller(caller, context.services.agents.restore(params.id));
};

const archiveAgent: Handler<'agents.archive'> = (params, context) => {
  const { services, scope } = context;
  const colleague = colleagueCallerOf(context);
  const { id, successorId } = params;

  // A successor from elsewhere in the organisation changes the place of both.
  if (colleague && successorId && !lineReaches(services, id, successorId)) {
    for (const agentId of [id, successorId]) guardPersonalAgent(services, colleague.id, agentId);
  }
  services.agents.archive(id, { successorId, by: callingAgentId(scope) });
  return { ok: true };
};

const newPortrait: Handler<'agents.newPortrait'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const agent = services.agents.require(caller.real(params.id));
  if (caller.colleague && worksForOwnerPersonally(services, caller.id, agent)) {
    throw new OstrelError('forbidden', 'This agent works for the owner personally – its look stays as he set it.', {
      details: { agentId: agent.id },
    });
  }
  // The agent would find out for itself, at the price of a turn.
  const { error } = generationRoutes(services, 'image');
  if (error && agent.archivedAt === undefined && !services.pcs.agentElsewhere(agent.id)) throw error;
  const taskId = createFaceTask(services, agent, { again: services.clock.now() });
  if (taskId) return { taskId };
  throw new OstrelError(
    'unavailable',
    `${agent.name} cannot make a portrait here: it is archived or works on another PC. Ask on that PC.`,
  );
};

const voiceSampleText = "Hi, this is my voice. I'm glad to work with you.";

/** By voice: a sample costs money, so it is made once in a runtime's life. */
const voiceSampleCache = new WeakMap<Services, Map<string, VoiceSample>>();

const listVoices: Handler<'agents.voices'> = (_, context) => {
  const { agents, accounts } = context.services;
  const team = agents.list();
  return voicesForAccounts(accounts.list()).map((voice) => ({
    ...voice,
    takenBy: team
      .filter((agent) => sameToneVoice(voice.provider, agent.voice?.name?.trim() ?? '') === voice.id)
      .map(({ name }) => name),
  }));
};

const voiceSample: Handler<'agents.voiceSample'> = async (params, { services, signal }) => {
  const { id } = voiceById(params.voice) ?? throwBadRequest('This voice is not on the list.');
  const samples = voiceSampleCache.get(services) ?? new Map<string, VoiceSample>();
  voiceSampleCache.set(services, samples);
  const known = samples.get(id);
  if (known) return known;

  const { first } = generationRoutes(services, 'speech');
  if (first?.via !== 'model') {
    throw new OstrelError(
      'unavailable',
      'Add an OpenAI or Gemini key to play a sample (Settings › Models). A ChatGPT plan alone has no speech model.',
    );
  }
  const request = { prompt: '', text: voiceSampleText, voice: id, language: 'en', format: 'mp3' } as const;
  const { bytes, mime } = await runGeneration(services, { first }, request, { signal });
  const sample = { audio: bytes.toString('base64'), mime };
  samples.set(id, sample);
  return sample;
};

const listActivity: Handler<'agents.activity'> = (_, context) => {
  const { services } = context;
  const colleague = colleagueCallerOf(context);
  const entries = workEverywhere(services);
  return colleague ? activityForColleague(services, colleague.id, entries) : entries;
};

const listRuns: Handler<'agents.runs'> = (params, { services }) =>
  services.runs.listTopLevel(services.agents.require(params.id).id, params.limit ?? 50, params.skip);

/** An agent's own turns come one after another, so here a time is enough to page by. */
const getAgentLog: Handler<'agents.log'> = (params, { services }) => {
  const { id } = services.agents.require(params.id);
  const { runs, items, earlier } = agentActivityLog(services.db, id, { before: params.before }).onThisPc;
  return { runs, items, ...(earlier && { before: runs[0]?.startedAt }) };
};

const listRunItems: Handler<'runs.items'> = ({ runId }, { services }) =>
  services.runs.get(runId) ? services.runs.items(runId) : throwNotFound('Run', { runId });

const cancelRun: Handler<'runs.cancel'> = async ({ runId, agentId, chatId }, context) => {
  const { services } = context;
  const companys = agentActivityOf(services.bus)
    .companys()
    .find((turn) => turn.runId === runId);
  if (companys) {
    // The company would stop the turn in the chat along with it.
    if (companys.background) throw companysError('runs.cancel');
    await stopAtCompany(context, chatId ?? companys.chats?.[0], companys.agentId);
    return { ok: true };
  }
  const by = signerOfCall(context);
  const stop = { by, at: services.clock.now(), kind: 'turn' } as const;
  const over = await cancelRunAnywhere(services, runId, stop, agentId && chatId ? { agentId, chatId } : undefined);
  return over ? { ok: true } : throwNotFound('Run', { runId });
};

const listSpaces: Handler<'spaces.list'> = (_, context) => {
  const spaces = spacesFor(context.services, readerOfCall(context));
  return colleagueCallerOf(context) ? spaces.map(spaceForColleague) : spaces;
};

const saveSpace: Handler<'spaces.save'> = (params, { services }) => services.agents.spaces.save({ ...params });

const archiveSpace: Handler<'spaces.archive'> = ({ id }, { services }) => {
  services.agents.spaces.archive(id);
  return { ok: true };
};

const updateAgent: Handler<'agents.update'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const { id } = params;
  const patch = { ...params.patch };
  if (caller.colleague && fixedInPersonalAgents.some((field) => field in patch))
    guardPersonalAgent(services, caller.id, id);
  if (typeof patch.managerId === 'string') patch.managerId = caller.real(patch.managerId);
  rejectUnknownParams(patch, agentPatchKeys, 'patch');
  checkAvatarImage(services, caller, patch.avatar, 'patch.avatar');
  const edit = { patch, by: callingAgentId(context.scope) ?? caller.id, base: params.base?.instructions };
  return agentForCaller(caller, applyAgentUpdate(services, id, { ...edit, isOwner: !caller.colleague }));
};

const ownTexts = switchUnlessSelf('setup');

/** On another PC an agent has what the security settings there allow, and its models' policy is the person's, as in `models.setPolicy`. */
const changesAgent: AgentNeed = (params, agentId) => {
  const patch = asObject(params.patch);
  return 'deviceId' in patch || 'modelPolicy' in patch ? 'setup' : ownTexts(params, agentId);
};

export const registerOrgRpc = registrar(orgMethods, {
  'spaces.list': { agent: 'open', colleague: 'member', run: listSpaces },
  'spaces.save': { agent: 'team', run: saveSpace },
  'spaces.archive': { agent: 'open', run: archiveSpace },

  'agents.list': { agent: 'open', colleague: 'member', run: listAgents },
  'agents.get': { agent: 'open', run: getAgent },
  'agents.instructions': { agent: 'setup', colleague: 'ceo', run: getInstructions },
  'agents.org': { agent: 'open', run: getOrgTree },
  'agents.templates': { agent: 'open', colleague: 'ceo', run: listTemplates },
  'agents.create': {
    agent: ({ deviceId }) => (deviceId ? 'setup' : 'team'),
    colleague: 'ceo',
    run: createAgent,
  },
  'agents.update': { agent: changesAgent, colleague: 'ceo', run: updateAgent },
  'agents.newPortrait': { agent: switchUnlessSelf('setup'), colleague: 'ceo', run: newPortrait },
  'agents.voices': { agent: 'open', colleague: 'ceo', run: listVoices },
  'agents.voiceSample': { agent: 'setup', colleague: 'ceo', run: voiceSample },
  'agents.archive': { agent: 'team', colleague: 'ceo', run: archiveAgent },
  'agents.restore': { agent: 'team', colleague: 'ceo', run: restoreAgent },

  'agents.activity': { agent: 'open', colleague: 'member', run: listActivity },
  'agents.runs': { agent: 'open', run: listRuns },
  'agents.log': { agent: 'open', run: getAgentLog },
  'runs.items': { agent: 'open', run: listRunItems },
  'runs.cancel': { agent: 'open', run: cancelRun },
});

function applyAgentUpdate(
  services: Services,
  id: string,
  { patch, by, base, isOwner }: { patch: AgentChanges; by: string; base?: string; isOwner: boolean },
): Agent {
  const { agents } = services;
  const before = agents.require(id);
  const { instructions, mode } = patch;
  // Its mode may have been deleted since: that it keeps it is no choice.
  if (typeof mode === 'string' && mode !== before.mode) services.modes.require(mode);
  const current = () => agents.instructions(id).readBy({ isOwner });
  if (base !== undefined && typeof instructions === 'string' && isConflict(current(), base, instructions)) {
    throw new OstrelError(
      'conflict',
      'The instructions changed while you were editing (in SYSTEM.md or another edit). Load the new text and save again.',
    );
  }
  const place = typeof patch.deviceId === 'string' ? { deviceId: checkHomePc(services, before, patch.deviceId) } : {};
  return agents.update(id, { ...patch, ...place }, by);
}

/** The device to store: none for this PC. */
function checkHomePc(services: Services, agent: Agent, deviceId: string): string | undefined {
  if (services.pcs.isThisPc(deviceId)) return undefined;
  if (!services.pcs.linked().some(({ id }) => id === deviceId)) {
    throw patchError('deviceId', 'Choose this PC or a linked PC.');
  }
  const refusal = unreachableRefusal(services, agent, deviceId);
  if (refusal) throw patchError('deviceId', refusal, 'unavailable');
  return deviceId;
}

function patchError(key: string, message: string, code: OstrelError['code'] = 'bad_request'): OstrelError {
  return new OstrelError(code, message, { details: { param: `patch.${key}` } });
}

type Target = { agentId: string; chatId: string };

/** True when a run was stopped or is known to be over. */
async function cancelRunAnywhere(services: Services, runId: string, stop: Stop, target?: Target): Promise<boolean> {
  if (target) endBegunWork(services, target);
  const first = await stopRun(services, runId, stop);
  if (first === 'stopped') return true;

  const activity = agentActivityOf(services.bus);
  let unconfirmed = false;
  for (const place of placesToTry(services, runId, target)) {
    if (!place.deviceId) {
      if ((await stopRun(services, place.runId, stop)) === 'stopped') return true;
      activity.drop(place.runId);
    } else if (await stopOnPc(services, place.deviceId, place.runId, target)) {
      activity.drop(place.runId);
      return true;
    } else unconfirmed = true;
  }
  if (unconfirmed) throwNotStopped();
  if (!target && first !== 'ended') return false;
  activity.drop(runId);
  return true;
}

/** The linked PC that has the run, then the turns that followed it in the target's chat. */
function placesToTry(services: Services, runId: string, target?: Target): { runId: string; deviceId?: string }[] {
  const activity = agentActivityOf(services.bus);
  const deviceId = activity.elsewhere().find((entry) => entry.runId === runId)?.deviceId;
  const inChat = target ? activity.of(target.chatId) : [];
  const later = inChat.filter((entry) => entry.agentId === target?.agentId && !entry.split && entry.runId !== runId);
  return deviceId ? [{ runId, deviceId }, ...later] : later;
}

function agentForCaller({ colleague }: ChatCallerView, agent: Agent): Agent {
  return colleague ? agentForColleague(colleague.id, agent, colleague.role === 'ceo') : agent;
}

/** Before a colleague changes an agent's instructions, mode, skills or place. */
function guardPersonalAgent(services: Services, personId: string, agentId: string): void {
  const agent = services.agents.get(agentId);
  if (!agent || !worksForOwnerPersonally(services, personId, agent)) return;
  throw new OstrelError(
    'forbidden',
    'This agent works for the owner personally – its instructions, mode, skills and place stay as he set them.',
    { details: { agentId } },
  );
}
