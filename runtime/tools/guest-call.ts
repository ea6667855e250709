import { hash } from 'node:crypto';
import { externalSafeName } from '../../common/chats/external-ids.ts';
import { OstrelError } from '../../common/errors.ts';
import { newId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import { initialsAvatar } from '../../common/org/avatars.ts';
import type { Agent } from '../../common/records/agent.ts';
import { cleanName } from '../../common/text/clean-name.ts';
import { cutText } from '../../common/text/cut-text.ts';
import type { HeldThere } from '../security/security-verdict.ts';
import type { Services } from '../services.ts';
import { noteColleagues } from '../visibility/colleague-turn.ts';
import type { ToolCaller } from './tool-context.ts';
import type { ToolCallResult } from './tool-result.ts';
import { toolNameOf } from './wire-names.ts';

/** A tool call of an agent that this company does not know. */
export interface GuestRequest {
  name: string;
  args: JsonObject;
  agentId: string;
  agentName?: string;
  callId?: string;
  mode?: string;
  /** Whom the turn works for in which it was made, when that is not the owner. */
  forPeople?: string[];
}

export interface GuestRights extends Pick<ToolCaller, 'alsoNeeds' | 'said' | 'apps' | 'turnThere'> {
  /** What the gate where the call began holds back. */
  held?: HeldThere;
}

/** Where it comes from. */
export interface GuestCaller {
  kind: 'pc' | 'company';
  id: string;
  name: string;
}

const guestMode = 'computer';

const workStopped = () => new OstrelError('cancelled', 'All agent work there was stopped by the person.');

/**
 * Takes the way of every tool call, in a run of its own, for an agent that is nobody here. The stop of all agent work holds
 * for it, too.
 */
export async function callAsGuest(
  services: Services,
  request: GuestRequest,
  caller: GuestCaller,
  signal: AbortSignal,
  { held = {}, ...rights }: GuestRights = {},
): Promise<ToolCallResult> {
  const { tools, runs, log, bus, workStop } = services;
  if (workStop.holds('guests')) throw workStopped();
  const { args, callId = newId('call') } = request;
  const name = toolNameOf(tools, request.name);
  const agent = guestAgent(services, request, caller);
  const run = runs.start({ agentId: agent.id, trigger: 'guest' });
  noteColleagues(services, run.id, request.forPeople ?? []);
  log.info('guest tool call', { tool: cutText(name, 100), from: caller.name, agent: agent.name });
  const stop = new AbortController();
  const stopFollowing = bus.on('work.state', ({ stopped }) => stopped && stop.abort(workStopped()));
  const untilStop = AbortSignal.any([signal, stop.signal]);
  const about = { agent, runId: run.id, mode: agent.mode, fromPc: caller.name };
  const letGo = services.security.holdAsThere(run.id, held);
  const result = await tools
    .call(name, args, { ...about, ...rights, signal: untilStop, status() {} }, callId)
    .finally(() => {
      letGo();
      stopFollowing();
    });
  runs.end(run.id, { status: result.isError ? 'failed' : 'done' });
  return result;
}

/** Its own id may be that of an agent here, whose chats, notes and rights it must not get. */
export function guestAgent(
  { modes }: Pick<Services, 'modes'>,
  { agentId, agentName, mode }: GuestRequest,
  { kind, id, name }: GuestCaller,
): Agent {
  const isModeHere = modes.list().some(({ key }) => key === mode);
  const shownName = cleanName(`${agentName || 'An agent'} (${name})`);
  const key = hash('sha256', `${kind}\n${id}\n${agentId}`).slice(0, 16);
  const guestId = `ext:api:${key}:${externalSafeName(shownName)}`;
  return {
    id: guestId,
    name: shownName,
    role: '',
    mode: (isModeHere && mode) || guestMode,
    avatar: initialsAvatar(guestId, shownName),
    skills: [],
    modelPolicy: {},
    status: 'idle',
    createdBy: guestId,
    createdAt: 0,
    updatedAt: 0,
  };
}
