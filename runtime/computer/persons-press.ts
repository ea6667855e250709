import { OstrelError } from '../../common/errors.ts';
import type { JsonObject } from '../../common/json.ts';
import { isRequest } from '../../common/records/is-request.ts';
import type { CallerScope } from '../../common/rpc.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { msSinceOthersHands } from '../../machine/companies/hands-mark.ts';
import { type AgentNeed, isPersonsAlone } from '../security/agent-need.ts';
import { needOfWork, workCallOf } from '../security/persons-work.ts';
import type { Services } from '../services.ts';

/** A touch on the screen itself is not always seen: an old press of an agent's keeps nobody waiting. */
const recentMs = minuteMs;

/** A page sends these without a press, or many of them. */
const unpressed = /^(browser|side)\.|^session\.stay$|^devices\.bye$/;

interface Call {
  method: string;
  params: JsonObject;
  /** As its rule has it. */
  declared: AgentNeed;
  scope: CallerScope;
}

/**
 * A call that answers for the person comes from a browser on this PC, where an agent has just used mouse or keys. The
 * app's own window gets no agent's input.
 */
export function mayBeAgentsPress(services: Services, { method, params, declared, scope }: Call): boolean {
  const isPerson = scope.kind === 'owner' && scope.person && !scope.main && !scope.agentId;
  const isBrowser = isPerson && (scope.deviceId !== undefined || !services.host.ownWindow);
  if (!isBrowser || msSinceAgents(services) > recentMs) return false;
  const work = workCallOf(services, method, params);
  if (isPersonsAlone(needOfWork(services, work, declared))) return !unpressed.test(method);
  return work.tasks.some(isRequest);
}

/**
 * Fails when the last press or key on this PC was an agent's. In the person's own browser it could answer what it
 * asked itself.
 */
export async function checkPersonsPress(services: Pick<Services, 'computer' | 'host'>): Promise<void> {
  const agentsMs = msSinceAgents(services);
  const { computer } = services;
  const seen = await computer.helper.call('presence', {}).catch(() => undefined);
  const { idleMs = Infinity, pressedMs = idleMs, injectedAgoMs = Infinity } = seen ?? {};
  if (pressedMs < Math.min(agentsMs, injectedAgoMs)) return;
  throw new OstrelError(
    'forbidden',
    'An agent used the mouse or the keyboard last, so this may be its press. Press again yourself, or wait a minute.',
  );
}

/** Of whatever company of this PC. */
function msSinceAgents({ computer, host }: Pick<Services, 'computer' | 'host'>): number {
  return Math.min(computer.activity.msSinceInput(), msSinceOthersHands(host.app));
}
