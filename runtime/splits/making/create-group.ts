import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { isGiven, isPlainObject } from '../../../common/json.ts';
import { pauseOf } from '../../../common/org/agent-pause.ts';
import { normalizeOrigin } from '../../../common/origin.ts';
import { type SplitGroup, type SplitPart, workingGroupStatuses } from '../../../common/records/split.ts';
import type { Services } from '../../services.ts';
import { chatNamed } from '../../tools/named-chat.ts';
import type { SplitCall, SplitCaller } from '../split-call.ts';
import { splitLimits } from '../split-limits.ts';
import type { SplitStore } from '../split-store.ts';
import {
  readAfter,
  readEffort,
  readModel,
  readNeeds,
  readPick,
  readTemperature,
  readText,
  requireText,
} from './part-fields.ts';

const { partsPerCall, goalChars, activeGroupsPerAgent } = splitLimits;
const linesLookedAt = 30;

/** Checks the whole call before it stores anything. Gives the new group, or the running one that a part adds parts to. */
export function storeCall(services: Services, store: SplitStore, caller: SplitCaller, call: SplitCall): SplitGroup {
  requireWorkingAgent(services, caller.agentId);
  const goal = requireText(call.goal, 'The goal', goalChars);
  const given = Array.isArray(call.parts) ? call.parts : undefined;
  return caller.split ? addParts(services, store, caller, given) : addGroup(services, store, caller, goal, given);
}

function requireWorkingAgent({ agents }: Services, agentId: string): void {
  const agent = agents.get(agentId);
  if (!agent) throw new OstrelError('not_found', `No agent ${agentId}.`);
  if (agent.archivedAt !== undefined) throw new OstrelError('conflict', `${agent.name} is archived.`);
  const pause = pauseOf(agent);
  if (pause) throw new OstrelError('conflict', pause.splits);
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
  const origin = { agentId, runId, cwd: group.cwd };
  const parts = given.map((part, index) => readPart(services, part, group.parts + index + 1, origin));
  services.db.tx(() => saveParts(services, store, group, parts));
  services.log.info('parts added to a split group', { agentId, groupId: group.id, parts: parts.length, runId });
  return group;
}

/** What its origin says of a part. */
type PartSpec = Omit<SplitPart, 'id' | 'groupId' | 'agentId' | 'idx' | 'of' | 'status' | 'attempts' | 'createdAt'>;

/** `idx`: the number that the part gets. `cwd`: the folder that its group works in. */
function readPart(
  services: Services,
  value: unknown,
  idx: number,
  { agentId, runId, cwd }: Pick<SplitCaller, 'agentId' | 'runId' | 'cwd'>,
): PartSpec {
  const name = `Part #${idx}`;
  if (!isPlainObject(value)) throwBadRequest(`${name} must be an object with a title and a brief.`);
  const title = requireText(value.title, `${name}'s title`, splitLimits.titleChars);
  const brief = requireText(value.brief, `${name}'s brief`, splitLimits.briefChars);
  const returns = readText(value.returns, `${name}'s returns`, splitLimits.returnsChars);
  const context = readContext(name, value.context);
  const worktree = readWorktree(name, value.worktree, cwd);
  const model =
    readModel(services, name, value.model) ?? (context === 'brief' ? readNeeds(name, value.needs) : undefined);
  const chat = readText(value.chat, `${name}'s chat`, 80);
  return dropUndefined({
    title,
    brief,
    returns,
    context,
    worktree,
    model,
    effort: readEffort(name, value.effort),
    temperature: readTemperature(name, value.temperature),
    chat: chat && chatNamed(services, { agentId, runId }, chat),
    pick: context === 'fork' ? readPick(name, value) : undefined,
    after: readAfter(name, idx, value.after),
  });
}

function readContext(part: string, value: unknown): SplitPart['context'] {
  if (!isGiven(value)) return 'brief';
  if (value !== 'fork' && value !== 'brief') throwBadRequest(`${part}: context must be fork or brief.`);
  return value;
}

function readWorktree(part: string, value: unknown, cwd: string | undefined): boolean {
  if (isGiven(value) && typeof value !== 'boolean') throwBadRequest(`${part}: worktree must be true or false.`);
  if (value === true && !cwd) {
    throw new OstrelError(
      'conflict',
      `${part} asks for its own worktree, but this turn has no working folder (a git repository in the workspace).`,
    );
  }
  return value === true;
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
  const parts = given.map((part, index) => readPart(services, part, index + 1, caller));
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

/** The person's last line in the chat carries their wish that the agent splits its work. */
function wantsUltra({ chats }: Services, chatId: string | undefined): boolean {
  const lines = chatId ? chats.messages(chatId, { limit: linesLookedAt }) : [];
  return lines.findLast(({ authorKind }) => authorKind === 'human')?.meta.ultra === true;
}
