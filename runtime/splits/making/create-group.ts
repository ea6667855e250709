import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { normalizeOrigin } from '../../../common/origin.ts';
import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import { workingGroupStatuses } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import type { SplitCall, SplitCaller } from '../split-call.ts';
import { splitLimits } from '../split-limits.ts';
import type { SplitStore } from '../split-store.ts';
import { requireText } from './part-fields.ts';
import type { PartSpec } from './read-part.ts';
import { readPart } from './read-part.ts';

const { partsPerCall, goalChars, activeGroupsPerAgent } = splitLimits;
const linesLookedAt = 30;

/** Checks the whole call before it stores anything. Gives the new group, or the running one that a part adds parts to. */
export function storeCall(services: Services, store: SplitStore, caller: SplitCaller, call: SplitCall): SplitGroup {
  requireWorkingAgent(services, caller.agentId);
  const goal = requireText(call.goal, 'The goal', goalChars);
  const given = Array.isArray(call.parts) ? call.parts : undefined;
  return caller.split ? addParts(services, store, caller, given) : addGroup(services, store, caller, goal, given);
}

function addGroup(
  services: Services,
  store: SplitStore,
  caller: SplitCaller,
  goal: string,
  given: unknown[] | undefined,
): SplitGroup {
  if (!given?.length || given.length > partsPerCall) {
    throwBadRequest(`Give 1–${partsPerCall} parts (got ${given?.length ?? 'none'}).`);
  }
  const parts = given.map((part, index) => readPart(services, part, index + 1, caller.cwd));
  const atWork = store.listGroups({ agentId: caller.agentId, statuses: workingGroupStatuses }).length;
  if (atWork >= activeGroupsPerAgent) {
    throw new OstrelError(
      'conflict',
      `${atWork} groups of my parts are still at work (at most ${activeGroupsPerAgent}). I wait for their results, or stop one with agents.split_tell {to: "all", stop: true}.`,
    );
  }
  const { agentId, runId, thread, modeKey, conversationId, taskId, cwd } = caller;
  const group: SplitGroup = dropUndefined({
    id: newId('sgr'),
    agentId,
    parentRunId: runId,
    conversationId,
    taskId,
    origin: normalizeOrigin(caller.origin),
    thread,
    modeKey,
    cwd,
    goal,
    ultra: wantsUltra(services, conversationId),
    status: 'pending',
    parts: 0,
    createdAt: services.clock.now(),
  });
  services.db.tx(() => {
    store.saveGroup(group);
    saveParts(services, store, group, parts);
  });
  services.log.info('split group created', { agentId, groupId: group.id, parts: parts.length, runId });
  return group;
}

function addParts(
  services: Services,
  store: SplitStore,
  { agentId, runId, split }: SplitCaller,
  given: unknown[] | undefined,
): SplitGroup {
  const group = split && store.getGroup(split.groupId);
  if (group?.agentId !== agentId || group.status !== 'running') {
    throw new OstrelError('conflict', 'My group is no longer at work, so I add no parts to it.');
  }
  const room = Math.max(0, partsPerCall - group.parts);
  if (!given?.length || given.length > room) {
    throw new OstrelError(
      room > 0 ? 'bad_request' : 'conflict',
      `My group has ${group.parts} parts and holds ${partsPerCall}: I add 1–${room} (got ${given?.length ?? 'none'}).`,
    );
  }
  const parts = given.map((part, index) => readPart(services, part, group.parts + index + 1, group.cwd));
  services.db.tx(() => saveParts(services, store, group, parts));
  services.log.info('parts added to a split group', { agentId, groupId: group.id, parts: parts.length, runId });
  return group;
}

function saveParts(services: Services, store: SplitStore, group: SplitGroup, parts: readonly PartSpec[]): void {
  for (const [index, spec] of parts.entries()) {
    const part: SplitPart = {
      ...spec,
      id: newId('spl'),
      groupId: group.id,
      agentId: group.agentId,
      idx: group.parts + index + 1,
      of: group.parts + parts.length,
      status: 'pending',
      attempts: 0,
      createdAt: services.clock.now(),
    };
    store.saveSplit(part);
  }
}

function requireWorkingAgent({ agents }: Services, agentId: string): void {
  const agent = agents.get(agentId);
  if (!agent) throw new OstrelError('not_found', `No agent ${agentId}.`);
  if (agent.archivedAt !== undefined) throw new OstrelError('conflict', `${agent.name} is archived.`);
  if (agent.status === 'paused') {
    throw new OstrelError('conflict', `${agent.name} was paused, so it does not split now.`);
  }
}

/** The person's last line in the chat carries their wish that the agent splits its work. */
function wantsUltra({ chats }: Services, chatId: string | undefined): boolean {
  const lines = chatId ? chats.messages(chatId, { limit: linesLookedAt }) : [];
  return lines.findLast(({ authorKind }) => authorKind === 'human')?.meta.ultra === true;
}
