import { attempt } from '../../../../common/attempt.ts';
import { changedList } from '../../../../common/changed-list.ts';
import { dropUndefined, type EachField } from '../../../../common/columns.ts';
import { errorText, OstrelError, throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import type { ReadOf } from '../../../../common/fields/fields.ts';
import { is } from '../../../../common/fields/is.ts';
import { humanId } from '../../../../common/ids.ts';
import { avatarColorCount } from '../../../../common/org/avatars.ts';
import { isAgentPaused } from '../../../../common/org/is-agent-paused.ts';
import { type Agent, type AgentVoice, homeMax } from '../../../../common/records/agent.ts';
import { type AgentFieldWith, agentFields } from '../../../../common/records/agent-columns.ts';
import { generalModeKey } from '../../../../common/records/mode.ts';
import { voiceEngineIds, voiceEngineLabels } from '../../../../common/records/voice-offer.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { withWhoseWords } from '../../../memory/words/whose-text.ts';
import { voiceTraits } from '../../../models/voices/voice-offers.ts';
import { displayNameOf } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { textChanges, withChanges } from '../../../tools/text-changes.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect, type ToolEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { refusedToColleagues } from '../../../visibility/colleague-turn.ts';
import { refuseOnCompanyAgent } from '../../../visibility/company-agents.ts';
import { agentsFor, readerOfTurn } from '../../../visibility/company-lists.ts';
import { memberDisplayName } from '../../../visibility/member-names.ts';
import { checkManager } from '../../reporting-lines.ts';
import { requireActiveSpace } from '../../spaces/tools/active-space.ts';
import type { AgentChanges } from '../agent-edit.ts';
import { homeProjectText } from '../home-project-text.ts';
import { plainOf, withPlainArguments } from '../plain-fields.ts';
import { addedHomes, agentPcName, movingNeeds, pcLabel, readDevice, readHomes } from './agent-pcs.ts';
import { announcePortrait, avatarFrom, shrunkPortrait } from './avatar-from.ts';
import { changedPolicy, type PinWish, pinModel } from './pin-model.ts';

const heedingSpeed = voiceEngineIds
  .flatMap((id) => {
    const limits = voiceTraits[id].speeds;
    return limits === 'none' ? [] : `${voiceEngineLabels[id]} (clamped there to ${limits.join(' to ')})`;
  })
  .join(', ');

const voiceFields = {
  name: is.text(40).maybe(),
  speed: is.number(0.25, 4).maybe(),
} satisfies Record<keyof AgentVoice, unknown>;

const agentUpdateFields = withPlainArguments({
  agentId: is.text().maybe().about('Default me.'),
  name: filledText(60).maybe(),
  role: is.text(120).maybe(),
  instructions: textChanges
    .maybe()
    .about(
      'Changes in my own SYSTEM.md: my role and what I have here. The app puts the standard "# How I work" on top of it each turn; my own "# How I work" as its first part stands instead.',
    ),
  mode: is.text().maybe().about('Default mode.'),
  skills: is.list(is.text(), 50).maybe().about("Skills that it gets beyond its mode's and those it has."),
  dropSkills: is.list(is.text(), 50).maybe().about('Of these, the ones it has no more.'),
  team: is.text().maybe(),
  effort: is
    .oneOf(['auto', 'none', 'low', 'medium', 'high', 'xhigh', 'max'])
    .maybe()
    .about("For all its turns; auto: each turn's work sets it."),
  model: is
    .text()
    .maybe()
    .about(
      "The model it settles on, from its next context on, until it, its lead or the person names another; '' means automatic (its kind settles it: leading on the frontier tier, executing on the strong one).",
    ),
  device: is
    .integer(1)
    .maybe()
    .about(
      "The number of the PC it works on: on one of the person's own PCs its turns run there too, with its record; elsewhere its computer, browser and phone tools use it.",
    ),
  homes: is
    .list(is.integer(1), 20)
    .maybe()
    .about(
      "The person's own PCs it is at home on; [] (the default) means all of them, also one linked later; only the number of the PC it works on means it waits for that one.",
    ),
  managerId: is.text().maybe().about("'' = the person; this way I hand my team over."),
  spaceId: is.text().maybe(),
  avatar: is
    .record({
      color: is.integer(0, avatarColorCount - 1).maybe(),
      emoji: is.text(16).maybe(),
      fileId: is.text().schema({ minLength: 64, maxLength: 64 }).maybe(),
    })
    .maybe()
    .about(
      "Emoji ('' gives initials), color, or the file id of a portrait my run made; a photo the person chose stays.",
    ),
  look: is
    .text(agentFields.look.plain.upTo)
    .maybe()
    .about("Its look line: at least two things visible at thumbnail size; '' clears it."),
  voice: is
    .record(voiceFields)
    .maybe()
    .about(
      `{} restores defaults. Names depend on the voice engine; speed is used by ${heedingSpeed} and ignored by the others.`,
    ),
  home: is
    .text(homeMax)
    .maybe()
    .about("The project folder its turns start in, whose skills it then sees; '' means none."),
  reason: is.text(300).maybe(),
});

const maxAdvised = 3;

export const updateAgentTool = defineTool({
  name: 'agents.update',
  description:
    'Changes an agent or myself: name, role, instructions, mode, model, effort, PC, manager. Each agent writes its own SYSTEM.md; to a colleague I say in a chat what I would change.',
  fields: agentUpdateFields,
  agentArgs: ['agentId', 'managerId'],
  category: 'agents',
  does: 'changes',
  shows: 'theirs',
  ownersAlone: true,
  reasonArg: 'reason',
  refusedNow(context, { agentId, managerId, spaceId, mode }) {
    const refused = refusedToColleagues(context);
    if (refused) return refused;
    const { agents } = context.services;
    if (agentId && !agents.get(agentId)) throwNotFound('Agent');
    if (managerId) checkManager(context.services, agentId || context.agent.id, managerId);
    if (spaceId !== undefined) requireActiveSpace(context.services, spaceId);
    if (mode !== undefined) context.services.modes.require(mode);
    return undefined;
  },
  needs: {
    more({ agentId, home, device, homes }, { agent, services }) {
      // What lies there enters the agent's prompt.
      const changed = services.agents.get(agentId || agent.id) ?? agent;
      const folder = home === undefined ? undefined : services.agentCore.resolveHome(home);
      return [
        ...(agentId && agentId !== agent.id ? [{ capability: 'team' } as const] : []),
        ...movingNeeds(services, [device, ...addedHomes(services, changed, homes)]),
        ...(folder ? [{ capability: 'read', path: folder, given: homeProjectText(folder) } as const] : []),
      ];
    },
    byOt: ['agents.update', 'agents.setHome', 'agents.setText'],
  },
  describe: agentUpdateEffect,
  async run(args, context) {
    const { services } = context;
    const { home } = args;
    const pin = args.model === undefined ? undefined : await pinModel(services, args.model);
    const shrunk = await shrunkPortrait(context, args.avatar?.fileId);
    const before = services.agents.get(args.agentId || context.agent.id) ?? throwNotFound('Agent');
    const isSelf = before.id === context.agent.id;
    const checked = () => checkedChanges(context, services.agents.require(before.id), args, pin, shrunk);
    const notTheirs = args.instructions !== undefined && !isSelf && ownSystemLine(before);
    const ownChanges = isSelf ? args.instructions : undefined;
    const hasChanges = ownChanges !== undefined || Object.keys(checked()).length > 0;
    if (notTheirs && !hasChanges && home === undefined) throwBadRequest(`Nothing written. ${notTheirs}`);
    // A folder that cannot be a home refuses the call before anything is written.
    if (home !== undefined) services.agentCore.resolveHome(home);

    const portrait = shrunk && (await services.files.put(shrunk, 'portrait.png', 'image/png')).id;
    const present = () => services.agents.instructions(before.id).forOwnerAlone();
    // Others may write it, too, while it is looked up whose words went in.
    let instructions: string | undefined;
    for (let over: string | undefined; ownChanges && over !== present(); ) {
      over = present();
      const place = { agentId: context.agent.id, runId: context.runId, conversationId: context.conversationId };
      const text = withChanges(services, over, ownChanges, 'my SYSTEM.md');
      instructions = await withWhoseWords(services, text, place);
    }
    const changes = checked();
    if (instructions !== undefined) changes.instructions = instructions;
    if (portrait) changes.avatar = { kind: 'image', value: portrait, color: args.avatar?.color ?? before.avatar.color };
    const agent = hasChanges ? saveAgent(context, before, changes) : before;
    if (args.avatar?.fileId) announcePortrait(context, agent);
    const homeState = home === undefined ? undefined : services.agentCore.setHome(agent.id, home);
    const pc = agentPcName(services, agent.deviceId);
    const installed = services.skills.visible(agent.id);
    const unknownSkills = args.skills?.filter((name) => !installed.has(name)) ?? [];
    return dropUndefined({
      ok: true,
      agentId: agent.id,
      worksOn: args.device === undefined ? undefined : pc,
      moved: agent.deviceId === before.deviceId ? undefined : movedLine(isSelf, agent, pc),
      homes: args.homes && (agent.homes ?? []).map((id) => agentPcName(services, id)),
      model: pin?.id,
      note: pin?.note,
      unknownSkills: unknownSkills.length > 0 ? unknownSkills : undefined,
      instructions: notTheirs ? `Left as it is. ${notTheirs}` : undefined,
      home: home === undefined ? undefined : (homeState?.path ?? ''),
      homeNote: homeState?.text,
      advice: isSelf ? modeAdvice(context, args.mode) : undefined,
    });
  },
});

function checkedChanges(
  context: ToolContext,
  agent: Agent,
  args: AgentUpdateArgs,
  pin: PinWish | undefined,
  shrunk: Uint8Array | undefined,
): AgentChanges {
  const { name, role, mode, voice, device, homes, managerId, spaceId, avatar, effort } = args;
  const deviceId = device === undefined ? undefined : readDevice(context, agent, device);
  const worksOn = deviceId === undefined ? agent.deviceId : (deviceId ?? undefined);
  return dropUndefined({
    ...plainOf(args),
    name,
    role,
    mode,
    skills: changedList(agent.skills, args.skills, args.dropSkills),
    voice: voice && (Object.keys(voice).length > 0 ? { ...agent.voice, ...voice } : {}),
    deviceId,
    homes: homes && readHomes(context, agent, homes, worksOn),
    managerId: managerId === '' || managerId === humanId ? null : managerId,
    spaceId: spaceId === undefined ? undefined : requireActiveSpace(context.services, spaceId).id,
    avatar: avatar && dropUndefined(avatarFrom(context, agent, name ?? agent.name, { ...avatar, shrunk })),
    modelPolicy: effort || pin ? changedPolicy(agent, effort, pin) : undefined,
  } satisfies EachField<Pick<AgentChanges, Exclude<AgentFieldWith<{ inTool: true }>, 'instructions'>>>);
}

function saveAgent({ services, agent: caller }: ToolContext, { id, name }: Agent, changes: AgentChanges): Agent {
  const { agents, log } = services;
  refuseOnCompanyAgent(services, id);
  try {
    return agents.update(id, changes, caller.id);
  } catch (error) {
    if (error instanceof OstrelError) throw error;
    log.warn('agents.update not saved', { agentId: id, error: errorText(error) });
    const why = cutText(errorText(error), 160);
    throw new OstrelError(
      'internal',
      `Nothing was saved: the record of ${name} could not be written (${why}). It was logged.`,
    );
  }
}

function ownSystemLine({ name }: Agent): string {
  return `SYSTEM.md is ${name}'s own – they write it themselves. I tell ${name} in a chat what I would change there (chat.direct, or the group we work in), and they take in what fits.`;
}

function movedLine(isSelf: boolean, { name }: Agent, pc: string): string {
  return isSelf
    ? `I move to ${pc}; this turn ends here, my next turn runs there with my record.`
    : `${name} moves to ${pc}; a turn of ${name} that runs now ends at its next step and goes on there with the record.`;
}

function modeAdvice(context: ToolContext, mode: string | undefined): string | undefined {
  if (!mode || mode === context.mode || mode === generalModeKey) return undefined;
  const { services, runId } = context;
  const others = agentsFor(services, readerOfTurn(services, runId))
    .filter((other) => other.id !== context.agent.id && other.mode === mode && !isAgentPaused(other))
    .slice(0, maxAdvised);
  if (others.length === 0) return undefined;
  const names = others.map(({ id, name }) => `${name} (${id})`).join(', ');
  return `${names} ${others.length > 1 ? 'work' : 'works'} in ${mode} mode. A part that stands on its own I can give them (tasks.add, or tasks.update with for): their knowledge stays with it and I go on meanwhile.`;
}

function agentUpdateEffect(args: AgentUpdateArgs, context: ToolContext): ToolEffect {
  const { services } = context;
  const { mode, device, homes, managerId, spaceId, home, reason } = args;
  const id = args.agentId || context.agent.id;
  const folder = home?.trim() && (attempt(() => services.agentCore.resolveHome(home)) ?? home);
  const parts = joined(', ', [
    mode && `mode ${mode}`,
    device !== undefined && `works on ${pcLabel(services, device)}`,
    homes && `at home on ${homes.map((number) => pcLabel(services, number)).join(', ') || 'all of my PCs'}`,
    managerId !== undefined && `reports to ${memberDisplayName(services, managerId || humanId)}`,
    spaceId && `moves to ${services.agents.spaces.get(spaceId)?.name ?? spaceId}`,
    home !== undefined && (folder ? `home project ${folder}` : 'no home project'),
  ]);
  const summary = joined(': ', [`Update agent ${displayNameOf(context, id)}`, parts]);
  return reversibleEffect(joined(' ', [summary, reason && `(${cutText(reason, 160)})`]), folder || id);
}

type AgentUpdateArgs = ReadOf<typeof agentUpdateFields>;
